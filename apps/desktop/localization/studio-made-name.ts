/**
 * Names that the studio gives until somebody finds a better one: unlike those of the operator they are translated. Of a
 * folder's pictures that is their number, behind the folder's own name, and of a copy the word that tells it from its original.
 * Several pages of one browser bear the numbers of their cards, too.
 */
export const isStudioMadeName = (name: string): boolean =>
  /^(?:Банк|(?:Аудиовыход|Банк|Композиция|Плейлист) [1-9]\d*|Браузер [1-9]\d*(?: · \d+)?|.+ · \d+ фото|.+ — копия)$/s.test(name)

/** The same for overlays. Their names are common words, which elsewhere may well be the operator's. */
export const isStudioMadeOverlayName = (name: string): boolean =>
  /^(?:Изображение|Материал|Нижняя треть|Текст|Оверлей [1-9]\d*|.+ — копия)$/s.test(name)
