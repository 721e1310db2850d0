/** So many pixels make a picture large: the operator's stages show a smaller copy of it. Of any other the file is there sooner. */
export const LARGE_PICTURE = 4_000_000
