/** A prepared picture. That of a composition holds one for each of its layers. */
export interface PreparedPicture {
  readonly kind: string
  readonly layers?: readonly PreparedLayer[]
}

export interface PreparedLayer {
  readonly presentation: PreparedPicture
}

type LayerOf<Picture extends PreparedPicture> = NonNullable<Picture['layers']>[number]

/** The layers that show something themselves, the lowest first, those of nested compositions in their place. */
export function compositionPresentationLeaves<Picture extends PreparedPicture>(
  presentation: Picture | null | undefined,
): LayerOf<Picture>[] {
  if (presentation?.kind !== 'composition') return []
  return (presentation.layers ?? []).flatMap((layer): LayerOf<Picture>[] =>
    layer.presentation.kind === 'composition' ? compositionPresentationLeaves(layer.presentation as Picture) : [layer],
  )
}
