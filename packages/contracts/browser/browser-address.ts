/** What a tab shows that was opened without an address. It needs no network and belongs to nobody. */
export const START_PAGE_URL = 'about:blank'

/** A number after the colon is a port. */
const HAS_SCHEME = /^[a-z][a-z\d+.-]*:(?!\d)/i
/** A name without dots or of the local network, a numeric address or a port: such programs and devices rarely speak HTTPS. */
const IS_OF_HOUSE = /^(?:[^./?#]+|[\d.]+|[^/?#]+(?::\d+|\.local))(?:[/?#]|$)/i

/** Said of what no browser could open, as a numeric address with a part above 255. */
export const NO_SUCH_ADDRESS = 'Такого адреса нет.'

/** What the operator typed as an address. He may open whatever the browser can show. */
export function normalizeTypedAddress(text: string): string {
  const address = text.trim()
  if (address === '') return START_PAGE_URL
  if (HAS_SCHEME.test(address)) return address
  return `${IS_OF_HOUSE.test(address) ? 'http' : 'https'}://${address}`
}

/** The address of a source: a page of the web, or the empty start page. */
export function normalizeBrowserUrl(text: string): string {
  const address = normalizeTypedAddress(text)
  if (address === START_PAGE_URL) return address
  if (!URL.canParse(address)) throw new Error(NO_SUCH_ADDRESS)
  const url = new URL(address)
  if (!isWebAddress(url.href)) throw new Error('Поддерживаются только HTTP и HTTPS.')
  return url.href
}

/** Whether a visited page may lead there: files and settings of this machine are none of its business. */
export const isWebAddress = (address: string): boolean => /^https?:/i.test(address)
