import type { OutputSettingsController } from '../output/output-settings-controller.ts'
import { element } from '../toolkit/element.ts'
import type { SettingsSection } from './settings-section.ts'

/** The settings of the outputs have a panel of their own, which is lent to this section while the operator looks at it. */
export function createScreensSection(
  document: Document,
  outputSettings: Pick<OutputSettingsController, 'mount' | 'restoreMount'>,
): SettingsSection {
  const place = element(document, 'div', { 'data-output-settings-mount': true })
  return {
    page: [place],
    activate: () => outputSettings.mount(place),
    deactivate: outputSettings.restoreMount,
  }
}
