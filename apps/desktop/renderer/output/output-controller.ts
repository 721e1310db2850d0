import { isPhysicalOutputDisplay, MAIN_DIRECTION_ID, type PhysicalOutputDisplay } from '#contracts/output/directions.ts'
import { isShowing, type OutputCover, type OutputSnapshot } from '#contracts/output/output-snapshot.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { passKeysOnClick } from '../toolkit/pass-keys-on-click.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

export interface OutputControllerOptions {
  readonly document: Document
  readonly bridge: {
    command<Answer = unknown>(request: object): Promise<Answer>
    subscribe(listener: (event: { readonly snapshot?: OutputSnapshot }) => void): () => void
  }
  /** The display chosen for the main output; "current" leaves the choice to the studio. */
  readonly displayId: () => string
}

type KnownOutput = Pick<OutputSnapshot, 'state' | 'cover'> &
  Partial<OutputSnapshot> & {
    /** Going on air failed although there is a display for it. */
    readonly hasDisplay?: boolean
  }

/** ЭФИР, black picture and test chart of the main output. */
export function createOutputController({ document, bridge, displayId }: OutputControllerOptions) {
  const air = pageElement<HTMLButtonElement>(document, '.efir-btn')
  const covers = {
    blackout: pageElement<HTMLButtonElement>(document, '.program-blackout-btn'),
    calibration: pageElement<HTMLButtonElement>(document, '.program-calibration-btn'),
  } as const
  const bindings = new AbortController()
  const { signal } = bindings
  let output: KnownOutput = { state: 'detached', cover: 'none' }
  let busy = false

  function airText(): string {
    if (busy) return 'ЭФИР: ПОДКЛЮЧЕНИЕ'
    if (isShowing(output.state)) return 'ЭФИР: ВКЛЮЧЕН'
    if (output.state !== 'lost') return 'ЭФИР'
    return output.hasDisplay ? 'ЭФИР: НЕ ВКЛЮЧЕН' : 'ЭФИР: НЕТ ЭКРАНА'
  }

  async function isDisplayThere(): Promise<boolean> {
    const displays = await bridge.command<readonly (PhysicalOutputDisplay & { readonly id: string })[]>({ type: 'displays' })
    const wanted = displayId()
    if (wanted === 'current') return displays.some((display) => isPhysicalOutputDisplay(display))
    return displays.some((display) => display.id === wanted && isPhysicalOutputDisplay(display, { allowPrimary: true }))
  }

  function paint(): void {
    air.textContent = airText()
    // Why it could not go on air. Emptied, not removed: under the pointer the tooltip keeps it, and would give it back.
    if (output.state !== 'lost') air.title = ''
    air.disabled = busy
    air.setAttribute('aria-busy', String(busy))
    air.classList.toggle('active', isShowing(output.state))
    air.classList.toggle('output-lost', output.state === 'lost')
    const isMain = output.outputId === undefined || output.outputId === MAIN_DIRECTION_ID
    for (const [mode, button] of Object.entries(covers)) {
      button.disabled = busy || !isMain
      button.classList.toggle('active', output.cover === mode)
      button.setAttribute('aria-pressed', String(output.cover === mode))
    }
  }

  async function run(request: { readonly type: string; readonly [field: string]: unknown }): Promise<void> {
    if (busy) return
    busy = true
    paint()
    try {
      output = (await bridge.command<OutputSnapshot | undefined>(request)) ?? output
    } catch (error) {
      const hasDisplay = await isDisplayThere().catch(() => false)
      output = { ...output, state: isShowing(output.state) ? output.state : 'lost', hasDisplay }
      if (request.type === 'attach') air.title = userFacingError(error)
    } finally {
      busy = false
      paint()
    }
  }

  for (const button of [air, ...Object.values(covers)]) passKeysOnClick(button)

  const toggleCover = (mode: OutputCover) => void run({ type: 'cover', mode: output.cover === mode ? 'none' : mode })

  air.addEventListener('click', () => void run({ type: isShowing(output.state) ? 'detach' : 'attach', displayId: displayId() }), {
    signal,
  })
  covers.blackout.addEventListener('click', () => toggleCover('blackout'), { signal })
  covers.calibration.addEventListener('click', () => toggleCover('calibration'), { signal })
  const unsubscribe = bridge.subscribe(({ snapshot }) => {
    if (snapshot) output = snapshot
    paint()
  })
  paint()
  void run({ type: 'list' })

  return Object.freeze({
    dispose(): void {
      unsubscribe()
      bindings.abort()
    },
  })
}
