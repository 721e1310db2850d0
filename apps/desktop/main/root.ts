import { settleOwners } from '#application/core/settle-owners.ts'
import type { DialogTexts, Shell } from '#platform/shell.ts'
import { createComposition, type Composition, type Section } from '../composition/composition.ts'
import type { RootStep, ShutdownStepName } from './plan.ts'

/** Every service of the main process by name. Each section adds its own to this record. */
// oxlint-disable-next-line typescript/no-empty-interface
export interface Services {}

/** What sections of different domains put together, in the order of their place. */
// oxlint-disable-next-line typescript/no-empty-interface
export interface Registries {}

/** The texts of dialogs in the operator's language; as they are written until that language is known. */
export interface InterfaceTexts extends DialogTexts {
  use(translator: { readonly language: string; readonly text: DialogTexts['text'] }): void
}

export interface Root extends Composition<Services, Registries, ShutdownStepName> {
  readonly shell: Shell
  readonly texts: InterfaceTexts
  readonly idFactory: () => string
  readonly now: () => string
}

export type MainSection = Section<Root, RootStep>

function createInterfaceTexts(): InterfaceTexts {
  let translator: Parameters<InterfaceTexts['use']>[0] = { language: 'ru', text: (source) => source }
  return {
    text: (source) => translator.text(source),
    language: () => translator.language,
    use: (next) => (translator = next),
  }
}

export const createRoot = (shell: Shell): Root =>
  Object.freeze({
    ...createComposition<Services, Registries, ShutdownStepName>((disposers) => settleOwners(disposers)),
    shell,
    texts: createInterfaceTexts(),
    idFactory: () => crypto.randomUUID(),
    now: () => new Date().toISOString(),
  })
