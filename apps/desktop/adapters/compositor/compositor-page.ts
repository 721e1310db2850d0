import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type {
  CompositorCommandFields,
  CompositorCommandResult,
  CompositorCommandType,
  CompositorSourceRequest,
} from '#contracts/composition/compositor-protocol.ts'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import type { Channels, Page, Shell, StudioWindow } from '#platform/shell.ts'
import { isPageMainFrame } from '../lifecycle/is-page-main-frame.ts'
import type { CompositorFrameRate } from './page-compositor.ts'
import { pageError } from '../lifecycle/page-error.ts'
import { createSignal } from './signal.ts'

/** Rows below the picture in which the page says what it shows. */
export const TAG_ROWS = 2

export interface CompositorPageOptions {
  readonly createWindow: Shell['createWindow']
  readonly channels: Pick<Channels, 'on'>
  /** Lets the page of this partition have the media of the open project. */
  readonly registerAssetProtocols: (partition: string) => { dispose(): unknown }
  readonly width: number
  readonly height: number
  readonly transparent: boolean
  readonly frameRate: CompositorFrameRate
  /** Its pictures come at that rate also while nothing changes. */
  readonly steady: boolean
  readonly timeoutMs: number
  readonly onPaint: (texture: FrameTexture) => void
  readonly onSourceRequired: (request: CompositorSourceRequest, page: Page) => void
  readonly onError: (error: unknown) => void
  /** The page's process ended; the page stays away. */
  readonly onGone: (error: Error) => void
}

interface Answer {
  resolve(result: unknown): void
  reject(error: Error): void
}

export const CLOSED = 'Композитор закрыт.'

/** The hidden page of a compositor: opens it, gives it commands and hears its answers. */
export function createCompositorPage(options: CompositorPageOptions) {
  const { width, height, transparent, steady, timeoutMs } = options
  const prefix = `lyr2:composition:${crypto.randomUUID()}`
  const operations = createOperationBoundary({ timeoutMs })
  const answers = new Map<number, Answer>()
  let lastCommand = 0
  let { frameRate } = options
  let window: StudioWindow | undefined
  let protocols: { dispose(): unknown } | undefined
  const ready = createSignal()

  const listen = (name: string, hear: (payload: unknown, page: Page) => void) =>
    options.channels.on(`${prefix}:${name}`, (sender, payload) => {
      if (isPageMainFrame(sender, window)) hear(payload, sender.page)
    })
  const registrations = [
    listen('ready', ready.give),
    listen('complete', complete),
    listen('source-required', (request, page) => options.onSourceRequired(request as CompositorSourceRequest, page)),
    listen('error', (error) => options.onError(pageError(error, 'COMPOSITION_COMMAND_FAILED', 'Ошибка композитора.'))),
  ]

  function complete(answer: unknown): void {
    const id = Number(ownField(answer, 'id'))
    const command = answers.get(id)
    answers.delete(id)
    if (ownField(answer, 'ok') === true) command?.resolve(ownField(answer, 'result'))
    else command?.reject(pageError(ownField(answer, 'error'), 'COMPOSITION_COMMAND_FAILED', 'Команда композитора не выполнена.'))
  }

  const livePage = () => (window?.isDestroyed() || window?.page.isCrashed() ? undefined : window?.page)

  /** Resolves when the page listens to commands. */
  async function open(): Promise<void> {
    const partition = `composition-${crypto.randomUUID()}`
    protocols = options.registerAssetProtocols(partition)
    window = options.createWindow({
      page: 'compositor',
      show: false,
      title: 'ЛИР Vozora — Компоновка',
      width,
      height: height + TAG_ROWS,
      backgroundColor: transparent ? '#00000000' : '#000000',
      offscreen: { frameRate, transparent, steady },
      partition,
      pageArguments: [`--lyr2-composition-channel=${prefix}`],
    })
    const { page, painting } = window
    if (!painting) throw codedError('COMPOSITION_GPU_TEXTURE_REQUIRED', 'Композитор не предоставил GPU-кадр.')
    painting.setFrameRate(frameRate)
    painting.onPaint(options.onPaint)
    page.on('render-process-gone', ({ reason }) => {
      const error = codedError('COMPOSITION_RENDERER_GONE', `Процесс композитора завершился: ${reason}`)
      operations.cancelPending(error)
      options.onGone(error)
    })
    await Promise.all([
      page.load(),
      operations.run(() => ready.given, { code: 'COMPOSITION_START_TIMEOUT', message: 'Не удалось запустить композитор.' }),
    ])
  }

  async function command<Type extends CompositorCommandType>(
    type: Type,
    fields: CompositorCommandFields<Type>,
  ): Promise<CompositorCommandResult<Type>> {
    const page = livePage()
    if (!page) throw codedError('COMPOSITION_RENDERER_GONE', 'Композитор недоступен.')
    const id = ++lastCommand
    try {
      const answer = new Promise<unknown>((resolve, reject) => answers.set(id, { resolve, reject }))
      page.send(`${prefix}:command`, { ...fields, type, id })
      const limit = { code: 'COMPOSITION_COMMAND_TIMEOUT', message: 'Композитор не подтвердил команду.' }
      return (await operations.run(() => answer, limit)) as CompositorCommandResult<Type>
    } catch (error) {
      if (errorCode(error) === 'COMPOSITION_COMMAND_TIMEOUT') Object.assign(error as Error, { operation: type })
      throw error
    } finally {
      answers.delete(id)
    }
  }

  return {
    open,
    command,
    /** Waits for something that only the page can bring about. Ends with the page. */
    expect: <Value>(event: Promise<Value>, code: string, message: string) => operations.run(() => event, { code, message }),
    /** Nothing before it is open and when it is gone. */
    live: livePage,
    frameRate: () => frameRate,
    setFrameRate(wanted: CompositorFrameRate) {
      frameRate = wanted
      window?.painting?.setFrameRate(wanted)
    },
    commands: () => answers.size,
    /** Ends what waits for the page; it can still be painted until `dispose`. */
    close: () => operations.dispose(new Error(CLOSED)),
    async dispose() {
      window?.painting?.stop()
      window?.destroy()
      for (const end of registrations) end()
      await protocols?.dispose()
    },
  }
}

export type CompositorPage = ReturnType<typeof createCompositorPage>
