import type { ProtocolSession } from '../browser/protocol.ts'
import { ASKED_FILES, ASK_FILE_PATHS } from '../page/dropped-files.ts'

/** Tells a page where the files lie that were dropped on it. Only the browser's host can know that. */
export async function answerFilePaths(session: ProtocolSession): Promise<void> {
  session.on('Runtime.bindingCalled', ({ name, executionContextId }) => {
    // A page that went away meanwhile needs no answer.
    if (name === ASK_FILE_PATHS) answer(session, executionContextId).catch(() => undefined)
  })
  await session.send('Runtime.addBinding', { name: ASK_FILE_PATHS })
}

async function answer(session: ProtocolSession, contextId: number): Promise<void> {
  const question = await session.send('Runtime.evaluate', { expression: `${ASKED_FILES}.shift()`, contextId })
  const { objectId } = question.result
  if (objectId === undefined) return
  const list = await session.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: 'function () { return this.files }',
  })
  const { result } = await session.send('Runtime.getProperties', { objectId: list.result.objectId ?? '', ownProperties: true })
  const files = result.filter(({ name, value }) => /^\d+$/.test(name) && value?.objectId !== undefined)
  const paths = await Promise.all(
    files.map(async ({ value }) => (await session.send('DOM.getFileInfo', { objectId: value?.objectId ?? '' })).path),
  )
  const functionDeclaration = 'function (paths) { this.answer(paths) }'
  await session.send('Runtime.callFunctionOn', { objectId, functionDeclaration, arguments: [{ value: paths }] })
}
