import {
  DIALOG_ANSWER,
  DIALOG_ASK,
  DIALOG_TASK,
  type DialogOpening,
  type DialogQuestions,
  type DialogResult,
} from '#platform/dialogs/dialog-link.ts'

const { title, task, language, width } = Reflect.get(globalThis, DIALOG_TASK) as DialogOpening
// Sizes, dates and the order of names follow it.
document.documentElement.lang = language

interface Reply {
  readonly id: number
  readonly value?: unknown
  readonly error?: string
}

const pending = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
let nextId = 1

function ask(call: Readonly<Record<string, unknown>>): Promise<unknown> {
  const id = nextId++
  const send = Reflect.get(globalThis, DIALOG_ASK) as (text: string) => void
  return new Promise((resolve, reject) => {
    pending.set(id, { resolve, reject })
    send(JSON.stringify({ id, ...call }))
  })
}

Reflect.set(globalThis, DIALOG_ANSWER, ({ id, value, error }: Reply) => {
  const question = pending.get(id)
  pending.delete(id)
  if (error === undefined) question?.resolve(value)
  else question?.reject(new Error(error))
})

const question = (name: keyof DialogQuestions) =>
  ((...args: readonly string[]) => ask({ name, args })) as DialogQuestions[typeof name]

/** The main process's side of the dialog: it reads folders and takes the result. */
export const main = {
  title,
  task,
  width,
  list: question('list') as DialogQuestions['list'],
  createFolder: question('createFolder') as DialogQuestions['createFolder'],
  nameState: question('nameState') as DialogQuestions['nameState'],
  fit: (height: number) => void ask({ name: 'fit', height }),
  finish: (result: DialogResult) => void ask({ name: 'finish', result }),
}
