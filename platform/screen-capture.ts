/*
 * Puts the studio's private screens and the operator's desk behind one search for what a source id
 * stands for. The native component is loaded first, because both work through it. The desk takes
 * part only when there is a window registry.
 */
import { errorMessage } from '#contracts/core/coded-error.ts'
import { loadScreenCapture, type ScreenCaptureComponent } from '#native/screen-capture/index.ts'
import { createCaptureProducers } from './capture-producers.ts'
import { openScreenSources } from './screen-sources.ts'
import type { Displays, Shell } from './shell.ts'
import type { Screen } from './screen.ts'
import { createPrivateScreens } from './x11/private-screens.ts'

/** What can be captured here. Nothing where the native component is missing; without a desk only what the studio itself opens. */
export function openScreenCapture(
  displays: Displays,
  { windows }: Pick<Screen, 'windows'>,
): Pick<Shell, 'captureProducers' | 'privateScreens' | 'sources'> {
  let component: ScreenCaptureComponent
  try {
    component = loadScreenCapture()
  } catch (error) {
    console.warn(`[LYR2 SCREEN CAPTURE] ${errorMessage(error)}`)
    return {}
  }
  const own = createPrivateScreens(component)
  const desk = windows && openScreenSources({ component, display: process.env['DISPLAY'] ?? '', displays, windows })
  // An id is looked up among the private screens first; the crop and aspect go to the desk alone.
  // Without a desk `sources` is left out altogether.
  return {
    captureProducers: createCaptureProducers(
      component,
      (sourceId, ...cut) => own.findSpot(sourceId) ?? desk?.findSpot(sourceId, ...cut),
    ),
    privateScreens: own.screens,
    ...(desk && { sources: desk.sources }),
  }
}
