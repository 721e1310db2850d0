/** Said of an empty stage whose material is away: a camera that comes back by itself, or slides that have to be prepared first. */
export const awaitedText = (name: string): string => `Материал «${name}» недоступен и вернётся сюда, когда будет готов.`
