/** Every section the panel may have, in the order of its navigation. */
export const SECTIONS = Object.freeze([
  ['general', 'Общие'],
  ['audio', 'Звук'],
  ['midi', 'МИДИ'],
  ['sampler', 'Сэмплер'],
  ['player', 'Плеер'],
  ['stream', 'Трансляция'],
  ['record', 'Запись'],
  ['updates', 'О программе и обновления'],
  ['screens', 'Экраны'],
  ['support', 'Техподдержка'],
  ['events', 'Журнал событий'],
] as const)

export type SettingsSectionId = (typeof SECTIONS)[number][0]

export type SettingsControl = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** One page of the panel. It keeps no settings: it shows what their owner has and hands him every change. */
export interface SettingsSection {
  readonly page: readonly Node[]
  /** What a click does on an element with this attribute, or on anything inside it. The first that fits counts. */
  readonly clicks?: Readonly<Record<string, (marked: HTMLElement) => void>>
  /**
   * What follows when a control changes that has this attribute or lies in an element with it. `isCommitted` is false while the
   * operator still types or drags. The first that fits counts.
   */
  readonly changes?: Readonly<Record<string, (control: SettingsControl, isCommitted: boolean) => void>>
  /** The operator has turned to this section, perhaps again. */
  readonly activate?: () => void
  /** It is out of sight: another section took its place, or the panel closed. */
  readonly deactivate?: () => void
  /** Says why something that was asked for here did not happen. */
  readonly showFailure?: (error: unknown) => void
  readonly dispose?: () => void
}

/** What a section knows of the panel around it. */
export interface SectionPlace {
  /** The operator turned to this section last; the panel may be closed. */
  readonly isActive: () => boolean
  /** The operator sees this section. */
  readonly isShown: () => boolean
  readonly isDisposed: () => boolean
  /** Does what the operator asked for. Its failure is told in the section he looks at, unless it has an answer of its own. */
  readonly run: (action: () => unknown, onError?: (error: unknown) => void) => Promise<void>
}
