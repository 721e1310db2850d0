/** Said of an empty stage whose material is away. */
export const awaitedText = (name: string): string => `Материал «${name}» недоступен и вернётся сюда сам.`
