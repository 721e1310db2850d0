const HIDDEN = '[АДРЕС СКРЫТ]'
const ANY_ADDRESS = /\b(?:rtmps?|tcp|tls):\/\/\S+/gi
/** What is shorter may stand in any text. */
const SHORTEST_KEY = 8

/** Makes texts of others fit to be shown and logged: they name no server, nor the key with which it is used. */
export function createAddressCover({ endpoint, target }: { readonly endpoint: string; readonly target: string }) {
  const key = target.slice(endpoint.replace(/\/+$/, '').length + 1)
  // Servers repeat a key also without the settings behind it.
  const keys = [key, key.split('?')[0] ?? ''].filter(({ length }) => length >= SHORTEST_KEY)
  return (text: string): string =>
    [target, ...keys].reduce((covered, secret) => covered.replaceAll(secret, HIDDEN), text).replace(ANY_ADDRESS, HIDDEN)
}
