import type { MediaRequest } from '#platform/shell.ts'

export type SchemeHandler = (request: MediaRequest) => Promise<Response>

/** What a lookup of a service answers. */
export type Maybe<Value> = Value | null | undefined | Promise<Value | null | undefined>

export const notFound = (text = 'Not found') => new Response(text, { status: 404 })

/** Whatever goes wrong while an address is read and its file is looked up is the address's fault. */
export async function orBadRequest<Answer>(work: () => Promise<Answer>): Promise<Answer | Response> {
  try {
    return await work()
  } catch {
    return new Response('Bad request', { status: 400 })
  }
}

/** The content type of a file by its extension. */
export function contentType(types: Readonly<Record<string, string>>, path: string): string {
  const extension = /\.[^./]+$/.exec(path)?.[0].toLowerCase() ?? ''
  return types[extension] ?? 'application/octet-stream'
}
