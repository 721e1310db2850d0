/** What is wrong with a field that can't be taken as it stands, in the operator's words. */
export function invalidFieldMessage(field: HTMLInputElement): string {
  const label = field.getAttribute('aria-label') ?? 'Название'
  const { validity, type, min, max } = field
  if (validity.rangeUnderflow || validity.rangeOverflow) return `«${label}» должно быть от ${min} до ${max}.`
  return type === 'number' ? `Введите число в поле «${label}».` : `Заполните поле «${label}».`
}
