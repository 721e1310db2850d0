import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isRecord, isText } from '#contracts/core/shape.ts'
import type { BrokenOffRecording, CompletedRecording } from '#contracts/record/record-output-snapshot.ts'
import { setControlActive } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { passKeysOnClick } from '../toolkit/pass-keys-on-click.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

export interface OutputStatus {
  readonly state: string
  readonly lastError?: string
  /** The files of a recording that is finished. */
  readonly lastResult?: Pick<CompletedRecording, 'path' | 'parts'> | null
  readonly brokenOff?: readonly BrokenOffRecording[]
}

interface OutputBridge {
  command<Answer = unknown>(command: { readonly type: string }): Promise<Answer>
  subscribe(listener: (event: unknown) => void): () => void
}

export interface StreamOutputControlsOptions {
  /** Gets the keys after a press by mouse. */
  readonly root: HTMLElement
  readonly bridge: Readonly<Record<OutputName, OutputBridge>>
  readonly onState?: (outputs: OutputStatuses) => void
  readonly onError?: (error: unknown, output: OutputName) => void
}

export type OutputName = 'stream' | 'record'
export type OutputStatuses = Readonly<Record<OutputName, OutputStatus>>

interface Wording {
  readonly id: string
  readonly start: string
  /** What a press does in each state in which the output is at work. */
  readonly active: Readonly<Record<string, string>>
  /** Nothing is on its way to the audience yet. */
  readonly preparing: readonly string[]
  /** It is ending and can't be told anything. */
  readonly ending: string
  /** What it does then, where that takes its time. */
  readonly endingTitle?: string
}

const OUTPUTS: Readonly<Record<OutputName, Wording>> = {
  stream: {
    id: 'streamWorkspaceStatus',
    start: 'Начать трансляцию',
    active: {
      connecting: 'Отменить подключение',
      reconnecting: 'Отменить подключение',
      live: 'Остановить трансляцию',
      stopping: 'Остановить трансляцию',
    },
    preparing: ['connecting', 'reconnecting'],
    ending: 'stopping',
  },
  record: {
    id: 'streamWorkspaceRecordBtn',
    start: 'Начать запись',
    active: { preparing: 'Отменить подготовку', recording: 'Остановить запись', finalizing: 'Остановить запись' },
    preparing: ['preparing'],
    ending: 'finalizing',
    endingTitle: 'Запись сохраняется',
  },
}

/** Whether a press on its button would end it. */
export const isAtWork = (name: OutputName, { state }: OutputStatus): boolean => Object.hasOwn(OUTPUTS[name].active, state)

const isStatus = (value: unknown): value is OutputStatus => isRecord(value) && isText(value['state'])

/** What an event tells of its output; some events name only the new state. */
function statusOf(event: unknown): OutputStatus | undefined {
  if (!isRecord(event)) return undefined
  return [event['snapshot'], event['state']].find(isStatus)
}

/** Puts the stream on air and records it, each with a button of its own that says what a press will do. */
export function createStreamOutputControls({ root, bridge, onState, onError }: StreamOutputControlsOptions) {
  const bindings = new AbortController()
  const { signal } = bindings

  const buttons = {
    stream: createButton('stream'),
    record: createButton('record'),
  }
  const snapshot = (): OutputStatuses => ({ stream: buttons.stream.status(), record: buttons.record.status() })

  function createButton(name: OutputName) {
    const { id, start, active, preparing, ending, endingTitle } = OUTPUTS[name]
    const button = pageElement<HTMLButtonElement>(root, `#${id}`)
    const label = pageElement(button, 'b')
    let status: OutputStatus = { state: 'idle' }
    let received = 0
    let inFlight = 0

    const isActive = () => isAtWork(name, status)

    function paint(): void {
      const text = active[status.state] ?? start
      label.textContent = text
      button.setAttribute('aria-label', text)
      setControlActive(button, isActive())
      button.setAttribute('aria-busy', String(preparing.includes(status.state)))
      button.disabled = status.state === ending
      const title = (button.disabled && endingTitle) || text
      button.title = status.lastError ? userFacingError(status.lastError) : title
    }

    function show(next: OutputStatus): void {
      status = deepCopy(next)
      // An output that has said nothing yet isn't there.
      button.hidden = false
      paint()
      onState?.(snapshot())
    }

    async function press(): Promise<void> {
      const isStop = isActive()
      if (inFlight > 0 && !isStop) return
      const before = received
      inFlight += 1
      try {
        const answer = await bridge[name].command({ type: `${name}.${isStop ? 'stop' : 'start'}.v1` })
        // An event that came meanwhile is newer.
        if (isStatus(answer) && !signal.aborted && received === before) show(answer)
      } catch (error) {
        if (!signal.aborted) onError?.(error, name)
      } finally {
        inFlight -= 1
      }
    }

    passKeysOnClick(button, root)
    button.addEventListener('click', () => void press(), { signal })
    const unsubscribe = bridge[name].subscribe((event) => {
      const next = statusOf(event)
      if (!next) return
      received += 1
      show(next)
    })
    signal.addEventListener('abort', unsubscribe)
    paint()
    return { status: () => deepCopy(status) }
  }

  return Object.freeze({ snapshot, dispose: () => bindings.abort() })
}

export type StreamOutputControls = ReturnType<typeof createStreamOutputControls>
