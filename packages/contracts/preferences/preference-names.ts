/** The settings documents that the operator page works with. */
export const PAGE_PREFERENCES = Object.freeze([
  'audio',
  'materialSolo',
  'player',
  'sampler',
  'midi',
  'output',
  'externalAudio',
  'audioInputs',
  'overlays',
  'physicalOutputs',
  'interface',
  'takeTransitions',
  'runningQueue',
] as const)

export const PREFERENCE_NAMES = Object.freeze([...PAGE_PREFERENCES, 'mainOutputVideo', 'macPermissions'] as const)
export type PreferenceName = (typeof PREFERENCE_NAMES)[number]
