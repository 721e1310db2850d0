import { codedError, failureOf } from '#contracts/core/coded-error.ts'
import type {
  CompositorCommandFields,
  CompositorCommandResult,
  CompositorCommandType,
} from '#contracts/composition/compositor-protocol.ts'
import { pageElement } from '../renderer/toolkit/page-element.ts'
import { createFrameTag } from './frame-tag.ts'
import { createProgramCompositionRenderer } from './program-composition-renderer.ts'

const { lyrComposition: bridge } = window
const reportError = (error: unknown) => bridge.reportError(failureOf(error, 'COMPOSITION_FAILED'))

const writeTag = createFrameTag(pageElement<HTMLCanvasElement>(document, '#tag'))
const renderer = createProgramCompositionRenderer({
  window,
  container: pageElement(document, '#composition'),
  writeTag,
  onExternalRequired: bridge.sourceRequired,
  onError: reportError,
})

type Answer<Type extends CompositorCommandType> = CompositorCommandResult<Type> | Promise<CompositorCommandResult<Type>>

const COMMANDS: { readonly [Type in CompositorCommandType]: (fields: CompositorCommandFields<Type>) => Answer<Type> } = {
  configure({ transparent }) {
    document.body.classList.toggle('transparent', transparent)
    return true
  },
  prepare: renderer.prepare,
  commit: renderer.commit,
  'begin-transition': renderer.beginTransition,
  accept: renderer.accept,
  revert: renderer.revert,
  discard: renderer.discard,
  'material-preview': renderer.previewMaterial,
  'prepare-overlays': ({ layers }) => {
    requireNothing(layers)
    return true
  },
  overlays({ layers, token, stageToken }) {
    requireNothing(layers)
    return renderer.retag(token, stageToken)
  },
}

function requireNothing(layers: readonly unknown[]): void {
  if (layers.length > 0) throw codedError('OVERLAY_RENDERER_MISSING', 'Оверлеи пока не рисуются.')
}

interface Command {
  readonly id: number
  readonly type: string
}

/** Commands run as they come: a long preparation holds up nobody. */
async function run(command: Command): Promise<void> {
  const { id, type } = command
  try {
    if (!Object.hasOwn(COMMANDS, type)) throw new Error('Неизвестная команда композитора.')
    const answer = COMMANDS[type as CompositorCommandType] as (fields: unknown) => unknown
    bridge.complete({ id, ok: true, result: await answer(command) })
  } catch (error) {
    bridge.complete({ id, ok: false, error: failureOf(error, 'COMPOSITION_COMMAND_FAILED') })
  }
}

bridge.subscribe((command: Command) => void run(command))
bridge.ready()
