/**
 * Keypads write a comma in most of Europe. Number fields take a point in every language, but a comma only where the browser's
 * own has it. Elsewhere they drop it: "1,5" would become 15.
 */
export function takeEitherDecimalSign(document: Document, own = (0.5).toLocaleString().charAt(1)): void {
  if (own === ',') return
  document.addEventListener('beforeinput', (event) => {
    const { target, data } = event
    if (!(target instanceof HTMLInputElement) || target.type !== 'number' || data === null) return
    // A number with both signs has thousands, which the field leaves out by itself.
    const text = data.replace(/^([^.,]*),([^.,]*)$/, '$1.$2')
    if (text === data) return
    event.preventDefault()
    // Number fields tell nobody where their cursor stands: only the browser can write there.
    document.execCommand('insertText', false, text)
  })
}
