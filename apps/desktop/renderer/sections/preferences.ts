import type { PreferenceName } from '#contracts/preferences/preference-names.ts'
import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { createPreferenceClient, type PreferenceClient } from '../toolkit/preference-client.ts'
import { createSessionEventController, type SessionEventController } from '../toolkit/session-event-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    preferences: PreferenceClient
    journal: SessionEventController
    preferenceErrors: PreferenceErrors
  }
}

type PreferenceErrors = ReturnType<typeof createPreferenceErrors>

/** What goes wrong before there is a journal waits for it. */
function createPreferenceErrors() {
  type Report = (error: unknown, name: PreferenceName) => void
  const waiting: Parameters<Report>[] = []
  let report: Report = (error, name) => void waiting.push([error, name])
  return {
    report: (error: unknown, name: PreferenceName) => report(error, name),
    sendTo(next: Report): void {
      report = next
      for (const [error, name] of waiting.splice(0)) next(error, name)
    },
  }
}

async function loadPreferences(root: PageRoot): Promise<void> {
  const errors = root.provide('preferenceErrors', createPreferenceErrors())
  const client = await createPreferenceClient({
    port: root.bridge.preferences,
    storage: root.window.localStorage,
    onError: errors.report,
  })
  root.provide('preferences', client)
  root.atShutdown('preferences', 1, () => client.flush())
}

function buildJournal(root: PageRoot): void {
  const journal = root.provide('journal', createSessionEventController({ window: root.window, bridge: root.bridge }))
  root.atShutdown('diagnostics', 1, () => journal.dispose())
}

function reportPreferenceErrors(root: PageRoot): void {
  root.need('preferenceErrors').sendTo((error, name) =>
    root.need('journal').push({
      level: 'error',
      source: 'preferences',
      type: 'preferences.failed.v1',
      message: errorMessage(error),
      details: { name, code: errorCode(error) },
    }),
  )
}

export const preferencesSection: PageSection = {
  name: 'preferences and journal',
  steps: { 6: loadPreferences, 48: buildJournal, 51: reportPreferenceErrors },
}
