import type { OutputSettingsController } from '../output/output-settings-controller.ts'
import { createGeneralSection, type LanguageSettings } from './general-section.ts'
import { createScreensSection } from './screens-section.ts'
import { createSettingsPanel, type SettingsPanelOptions } from './settings-panel.ts'

export interface AppSettingsOptions extends SettingsPanelOptions {
  /** Without them the interface has one language. */
  readonly languageSettings?: LanguageSettings | undefined
  /** Missing where no picture can leave the operator's window. */
  readonly outputSettings: Pick<OutputSettingsController, 'mount' | 'restoreMount'> | undefined
}

/** All settings of the studio in one panel. */
export function createAppSettingsController({ languageSettings, outputSettings, ...options }: AppSettingsOptions) {
  const { document } = options
  const panel = createSettingsPanel(options)
  panel.add('general', createGeneralSection(document, languageSettings))
  if (outputSettings) panel.add('screens', createScreensSection(document, outputSettings))

  const { open, close, activate, getActiveSection, mountStream, restoreMount, dispose } = panel
  return Object.freeze({ open, close, activate, getActiveSection, mountStream, restoreMount, dispose })
}

export type AppSettingsController = ReturnType<typeof createAppSettingsController>
