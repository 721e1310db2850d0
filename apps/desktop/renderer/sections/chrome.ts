import { createAppTooltipController, type AppTooltipController } from '../toolkit/app-tooltip.ts'
import { takeEitherDecimalSign } from '../toolkit/decimal-sign.ts'
import { takeDoubleClicksAsOne } from '../toolkit/double-clicks.ts'
import { installEditableValueWheel } from '../toolkit/editable-value-wheel.ts'
import { getStudioWorkspaceNavigation, type StudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { installBrandControl } from '../window/brand-control.ts'
import { showCameraCutout, type CameraCutout } from '../window/camera-cutout.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    tooltip: AppTooltipController
    workspaceNavigation: StudioWorkspaceNavigation
  }
}

const TAB_COLOURS = ['#f45f68', '#42df87', '#ad54e6', '#ffe06c', '#5bcbe0', '#f39b45']
const LATER_TAB_COLOUR = '#7b2de2'

function prepareTitleBar({ document, window, bridge }: PageRoot): void {
  const { nativeTitleBarHidden, subscribeCameraCutout } = bridge.windowControls
  document.documentElement.dataset.nativeTitleBarHidden = String(nativeTitleBarHidden)
  if (!nativeTitleBarHidden) return
  const frame = document.querySelector<HTMLElement>('[data-approved-skin-frame]')
  const stop = subscribeCameraCutout((cutout: CameraCutout | null) => frame && showCameraCutout(frame, cutout))
  window.addEventListener('pagehide', stop, { once: true })
}

/** A button that was clicked keeps the focus: with an arm on the Enter key, TAKE would take thirty times a second. */
function pressButtonsOnce({ document }: PageRoot): void {
  const refuseRepeats = (event: KeyboardEvent) => {
    if (event.repeat && event.key === 'Enter' && event.target instanceof HTMLButtonElement) event.preventDefault()
  }
  document.addEventListener('keydown', refuseRepeats, { capture: true })
}

/** A fader that was moved by mouse keeps the focus: the next slide of a clicker must not make the hall quieter. */
function keepFadersFromClickers({ document }: PageRoot): void {
  let touched: EventTarget | null = null
  document.addEventListener('pointerdown', ({ target }) => (touched = target), { capture: true })
  const refuseSteps = (event: KeyboardEvent) => {
    if (event.key === 'Tab') touched = null
    const isStep = event.key === 'PageUp' || event.key === 'PageDown'
    if (isStep && event.target === touched && event.target instanceof HTMLInputElement && event.target.type === 'range')
      event.preventDefault()
  }
  document.addEventListener('keydown', refuseSteps, { capture: true })
}

/** A button that is switched off while it works would leave the keyboard nowhere: it has the focus again afterwards. */
function returnFocus({ document }: PageRoot): void {
  let last: EventTarget | null = null
  document.addEventListener('focusin', ({ target }) => (last = target))
  // One that gave the focus up by itself doesn't want it back.
  document.addEventListener('focusout', ({ target }) => {
    if (target instanceof Element && !target.matches(':disabled')) last = null
  })
  // Who presses elsewhere means elsewhere.
  document.addEventListener('pointerdown', () => (last = null), { capture: true })
  const observer = new MutationObserver((changes) => {
    if (document.activeElement !== document.body || !changes.some(({ target }) => target === last)) return
    if (last instanceof HTMLElement && !last.matches(':disabled')) last.focus({ preventScroll: true })
  })
  observer.observe(document.body, { subtree: true, attributeFilter: ['disabled'] })
}

/** Titles are built from these labels, whatever the elements show later. */
function rememberHealthLabels({ document }: PageRoot): void {
  for (const item of document.querySelectorAll<HTMLElement>('.header-health-item'))
    item.dataset.lyrHealthLabel = (item.textContent ?? '').replace(/\s+/g, ' ').trim()
}

function colourPageTabs({ document }: PageRoot): void {
  document.querySelectorAll<HTMLElement>('.material-pages button').forEach((tab, index) => {
    tab.classList.add('material-page-tab')
    tab.style.setProperty('--lyr-page-color', TAB_COLOURS[index] ?? LATER_TAB_COLOUR)
  })
}

export const chromeSection: PageSection = {
  name: 'chrome',
  steps: {
    1(root) {
      const tooltip = root.provide('tooltip', createAppTooltipController(root))
      root.atShutdown('interface', 1, () => tooltip.dispose())
    },
    2: prepareTitleBar,
    3: (root) => root.atShutdown('wheel-controls', 1, installEditableValueWheel(root.document)),
    4: (root) => root.provide('workspaceNavigation', getStudioWorkspaceNavigation(root.document)),
    5(root) {
      root.document.body.inert = true
      pressButtonsOnce(root)
      takeDoubleClicksAsOne(root.document)
      takeEitherDecimalSign(root.document)
      keepFadersFromClickers(root)
      returnFocus(root)
    },
    8: rememberHealthLabels,
    9: colourPageTabs,
    10: (root) => root.atShutdown('logo-pointer', 1, installBrandControl(root.window, root.bridge.windowControls)),
  },
}
