import { normalizeStreamAudioMix, type StreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { isOneOf } from '#contracts/core/shape.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import type { StreamSceneEvent, StreamSceneSnapshot } from '#contracts/scene/stream-scene-event.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { createStreamAudioMixerController, type StreamAudioMixerOptions } from './stream-audio-mixer-controller.ts'
import { createStreamOutputControls, type OutputStatuses, type StreamOutputControlsOptions } from './stream-output-controls.ts'

/** The stream's scene with what only mode "mix" has. */
type ShownScene = StreamSceneSnapshot & { readonly liveMixId?: string | null }

interface ProjectEvent {
  readonly type: string
  readonly project?: ProjectDocument
}

export interface StreamWorkspaceOptions {
  readonly document: Document
  readonly bridge: StreamOutputControlsOptions['bridge'] & {
    readonly projectEvents: { subscribe(listener: (event: ProjectEvent) => void): () => void }
    readonly streamScene: {
      command<Answer = unknown>(command: { readonly type: string }): Promise<Answer>
      subscribe(listener: (event: StreamSceneEvent) => void): () => void
    }
  }
  readonly audioGraph: StreamAudioMixerOptions['audioGraph']
  readonly getSession: () => unknown
  /** Keeps the levels of the stream's mix in the project. */
  readonly storeMix: (mix: Partial<StreamAudioMix>) => Promise<unknown>
  readonly onError: (error: unknown) => void
}

const PROJECT_OPENED = isOneOf(['project-shell.created.v1', 'project-shell.opened.v1', 'project-shell.recovered.v1'])
const MIRROR: ShownScene = { previewMode: 'mirror', previewMaterialId: null, liveMode: 'mirror', liveMaterialId: null }

function statusText({ stream, record }: OutputStatuses): string {
  const isLive = stream.state === 'live'
  if (record.state === 'recording') return isLive ? 'Трансляция + запись' : 'Только локальная запись'
  return isLive ? 'Трансляция без записи' : 'Трансляция и запись выключены'
}

/** The stream's bar: what the stream shows, whether it is on air and recorded, and how loud it is. */
export function createStreamWorkspaceController({
  document,
  bridge,
  audioGraph,
  getSession,
  storeMix,
  onError,
}: StreamWorkspaceOptions) {
  const panel = pageElement(document, '#streamWorkspacePanel')
  const headButton = pageElement<HTMLButtonElement>(document, '#streamWorkspaceBtn')
  const modeLine = pageElement(panel, '#streamModeLine')
  const bindings = new AbortController()
  const { signal } = bindings
  let scene = MIRROR
  let errorText = ''

  function shownText(): string {
    if (scene.liveMode === 'mix') return `микс физического выхода ${scene.liveMixId?.split('-').at(-1) ?? ''}`
    return scene.liveMode === 'mirror' ? 'зеркало студии' : 'собственная сцена'
  }

  function paint(): void {
    const outputs = controls.snapshot()
    const isLive = outputs.stream.state === 'live'
    headButton.classList.toggle('active', isLive)
    const lastError = outputs.stream.lastError || outputs.record.lastError
    const trouble = errorText || (lastError ? userFacingError(lastError) : '')
    const text = trouble || `${statusText(outputs)} · ${shownText()}`
    modeLine.classList.toggle('is-error', trouble !== '')
    if (modeLine.textContent !== text) modeLine.textContent = text
  }

  function report(error: unknown): void {
    errorText = userFacingError(error)
    paint()
    onError(error)
  }

  let before = { stream: 'idle', record: 'idle' }
  const controls = createStreamOutputControls({
    root: panel,
    bridge,
    onState({ stream, record }) {
      const hasBegun =
        (stream.state === 'live' && before.stream !== 'live') || (record.state === 'recording' && before.record !== 'recording')
      before = { stream: stream.state, record: record.state }
      if (hasBegun) errorText = ''
      paint()
    },
    onError: report,
  })
  const mixer = createStreamAudioMixerController({ root: panel, audioGraph, getSession, onError: report })

  function follow(next: ShownScene): void {
    scene = next
    paint()
  }

  /** The levels belong to the project. */
  let stored = normalizeStreamAudioMix()
  function adoptMix({ type, project }: ProjectEvent): void {
    if (project) stored = normalizeStreamAudioMix(project.workspace.streamScene.audioMix)
    if (PROJECT_OPENED(type)) audioGraph.setStreamMix(stored).catch(report)
  }

  const ends = [bridge.streamScene.subscribe((event) => follow(event.scene)), bridge.projectEvents.subscribe(adoptMix)]
  bridge.streamScene.command<ShownScene>({ type: 'stream.scene.snapshot.v1' }).then(follow, report)

  function toggle(isOpen = panel.hidden): void {
    panel.hidden = !isOpen
    headButton.setAttribute('aria-expanded', String(isOpen))
    if (!isOpen) errorText = ''
    paint()
  }

  headButton.addEventListener('click', () => toggle(), { signal })
  pageElement(panel, '[data-stream-command="close"]').addEventListener('click', () => toggle(false), { signal })
  paint()

  /** Brings the levels into the project before it is saved. */
  async function flush(): Promise<void> {
    const session = getSession()
    await mixer.flush()
    if (session !== getSession()) throw codedError('PROJECT_SAVE_SUPERSEDED', 'Проект изменился до сохранения.')
    // A project that nobody worked on must not look as if somebody had.
    const mix = normalizeStreamAudioMix(audioGraph.snapshot().streamMix)
    if (!deepEqual(mix, stored)) await storeMix(mix)
  }

  return Object.freeze({
    flush,
    dispose(): void {
      bindings.abort()
      for (const end of ends) end()
      controls.dispose()
      mixer.dispose()
    },
  })
}
