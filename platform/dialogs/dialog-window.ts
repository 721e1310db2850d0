import { errorMessage } from '#contracts/core/coded-error.ts'
import type { BrowserHost, HostedWindow } from '../browser/browser-host.ts'
import type { DialogTexts, Rectangle, StudioImage } from '../shell.ts'
import { DESK_COLOR, parseColor } from '../windows/desk-color.ts'
import { quietBrowser } from '../windows/page-guards.ts'
import { servePage } from '../windows/serve-page.ts'
import type { WindowFrame } from '../windows/window-frame.ts'
import {
  DIALOG_ANSWER,
  DIALOG_ASK,
  DIALOG_ORIGIN,
  DIALOG_TASK,
  type DialogCall,
  type DialogOpening,
  type DialogQuestions,
  type DialogResult,
  type DialogTask,
} from './dialog-link.ts'

export interface DialogWindowOptions {
  readonly host: BrowserHost
  readonly frameOf: (window: HostedWindow) => Promise<WindowFrame>
  /** Holds the built page of the dialogs. */
  readonly pageFolder: string
  readonly questions: DialogQuestions
}

/** The window over which a dialog stands, and which can't be used until the dialog is done. */
export interface DialogParent {
  readonly bounds: Rectangle
  readonly frame: WindowFrame
  readonly icon: StudioImage | undefined
  readonly closed: Promise<void>
  setUsable(on: boolean): void
}

export interface DialogRequest {
  readonly title: string
  readonly size: { readonly width: number; readonly height: number }
  readonly area: Rectangle
  readonly parent: DialogParent | undefined
  readonly task: DialogTask
  readonly texts: DialogTexts
}

function centred({ width, height }: { readonly width: number; readonly height: number }, over: Rectangle): Rectangle {
  const x = Math.round(over.x + (over.width - width) / 2)
  const y = Math.round(over.y + (over.height - height) / 2)
  return { x: Math.max(0, x), y: Math.max(0, y), width, height }
}

/** Opens one dialog after another, each in a window and a page process of its own. */
export function createDialogWindows({ host, frameOf, pageFolder, questions }: DialogWindowOptions) {
  async function open({ title, size, area, parent, task, texts }: DialogRequest): Promise<DialogResult> {
    const place = centred(size, parent?.bounds ?? area)
    parent?.setUsable(false)
    try {
      const window = await host.openWindow({ title, bounds: place })
      try {
        return await run(window, { place, parent, title, task, texts })
      } finally {
        await window.browser.send('Target.closeTarget', { targetId: window.targetId }).catch(() => undefined)
      }
    } finally {
      parent?.setUsable(true)
    }
  }

  async function run(
    window: HostedWindow,
    { place, parent, title, task, texts }: Omit<DialogRequest, 'size' | 'area'> & { readonly place: Rectangle },
  ): Promise<DialogResult> {
    const { session } = window
    const frame = frameOf(window).then(async (found) => {
      await found.place(place)
      if (parent) await found.setModalTo(parent.frame)
      if (parent?.icon) {
        // Whoever watches the window hears when the browser puts its own sign there again.
        found.watch(() => undefined)
        await found.setIcon(parent.icon)
      }
      await found.activate()
      return found
    })

    const finished = new Promise<DialogResult>((finish) => {
      async function answer(call: DialogCall): Promise<unknown> {
        if (call.name === 'finish') return finish(call.result)
        if (call.name === 'fit') return fit(await frame, call.height)
        const question = questions[call.name] as (...args: readonly string[]) => Promise<unknown>
        return question(...call.args)
      }
      session.on('Runtime.bindingCalled', ({ payload }) => {
        const call = JSON.parse(payload) as DialogCall
        answer(call)
          .then(
            (value) => ({ id: call.id, value }),
            (error: unknown) => ({ id: call.id, error: texts.text(errorMessage(error)) }),
          )
          .then((reply) => session.send('Runtime.evaluate', { expression: `${DIALOG_ANSWER}(${JSON.stringify(reply)})` }))
          // The dialog is gone and needs no answer.
          .catch(() => undefined)
      })
    })

    /** Message boxes are as high as their text. */
    async function fit(found: WindowFrame, height: number): Promise<void> {
      const { bounds, contentBounds } = await found.read()
      const rim = { width: bounds.width - contentBounds.width, height: bounds.height - contentBounds.height }
      const size = { width: place.width + rim.width, height: Math.ceil(height) + rim.height }
      await found.place(centred(size, parent?.bounds ?? { ...place }))
    }

    const about: DialogOpening = { title, task, language: texts.language(), width: place.width }
    const opening = `globalThis.${DIALOG_TASK} = ${JSON.stringify(about)}; (${quietBrowser.toString()})(false)`
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: DIALOG_ASK }),
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: parseColor(DESK_COLOR) }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: opening }),
      servePage(session, DIALOG_ORIGIN, pageFolder),
      session.send('Runtime.runIfWaitingForDebugger'),
    ])
    await session.send('Page.navigate', { url: `${DIALOG_ORIGIN}/index.html` })
    await frame
    return Promise.race([finished, window.gone.then(() => null), ...(parent ? [parent.closed.then(() => null)] : [])])
  }

  return Object.freeze({ open })
}
