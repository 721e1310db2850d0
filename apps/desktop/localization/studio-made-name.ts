/** Names that the studio gives until somebody finds a better one: unlike those of the operator they are translated. */
export const isStudioMadeName = (name: string): boolean =>
  /^(?:Банк|Изображение|Материал|Нижняя треть|Текст|(?:Аудиовыход|Банк|Браузер|Композиция|Оверлей|Плейлист) [1-9]\d*)$/.test(name)
