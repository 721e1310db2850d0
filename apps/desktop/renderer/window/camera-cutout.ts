export interface CameraCutout {
  readonly left: number
  readonly width: number
  readonly depth: number
}

/** Keeps the middle of the head free where the display's camera covers it. */
export function showCameraCutout(frame: HTMLElement, cutout: CameraCutout | null | undefined): void {
  frame.toggleAttribute('data-studio-camera-cutout', Boolean(cutout))
  if (!cutout) return
  frame.style.setProperty('--studio-camera-center', `${cutout.left + cutout.width / 2}px`)
  frame.style.setProperty('--studio-camera-width', `${cutout.width}px`)
  frame.style.setProperty('--studio-camera-depth', `${cutout.depth}px`)
}
