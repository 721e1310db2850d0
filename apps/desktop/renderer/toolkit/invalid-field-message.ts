import { interfaceSourceAttribute } from '../../localization/page-source-texts.ts'

/** What is wrong with a field that can't be taken as it stands, in the operator's words. */
export function invalidFieldMessage(field: HTMLInputElement): string {
  const label = interfaceSourceAttribute(field, 'aria-label') || 'Название'
  const { validity, type, min, max, step } = field
  if (validity.rangeUnderflow || validity.rangeOverflow) return `«${label}» должно быть от ${min} до ${max}.`
  if (validity.stepMismatch)
    return step === '2' ? `«${label}» должно быть чётным числом.` : `«${label}» должно быть целым числом.`
  return type === 'number' ? `Введите число в поле «${label}».` : `Заполните поле «${label}».`
}
