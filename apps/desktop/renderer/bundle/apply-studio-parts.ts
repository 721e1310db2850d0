import type { StudioBundle } from '#contracts/bundle/studio-bundle.ts'
import { validateStudioParts, type StudioParts, type StudioSettings } from '#contracts/bundle/studio-parts.ts'
import { isOneOf, ownField } from '#contracts/core/shape.ts'
import { fileNameOf } from '#contracts/material/file-names.ts'
import type { OverlayCommand } from '#contracts/overlay/overlay-command.ts'
import type { OverlayEvent } from '#contracts/overlay/overlay-event.ts'
import { isDirection } from '#contracts/output/directions.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { findDevices, type PresentDevices } from '#domain/bundle/find-devices.ts'
import { spareLiveOutputs, type LiveOutput } from '#domain/bundle/spare-live-outputs.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'

export type SettingsSection = keyof StudioSettings
type SettingsDocument = Exclude<SettingsSection, 'broadcast' | 'recording'>

type ProfileName = 'player' | 'sampler' | 'audio' | 'midi' | 'audioInputs' | 'externalAudio' | 'output'

/** A controller that works with a settings document and must hear when another one takes its place. */
export interface LiveProfile {
  readonly name: ProfileName
  /** What the document would hold now, for a controller that stores it only now and then. */
  readonly snapshot?: () => unknown
  restoreProfile(profile: unknown): unknown
}

export interface StudioPartsOptions {
  readonly preferences: Pick<PreferenceClient, 'get' | 'persist' | 'flush' | 'readFresh'>
  readonly profiles: readonly LiveProfile[]
  readonly overlayCommands: { handle(command: OverlayCommand): Promise<OverlayEvent> }
  readonly output: { command(command: object): Promise<unknown> }
  readonly listLiveOutputs: () => Promise<readonly LiveOutput[]>
  readonly listDevices: () => Promise<PresentDevices>
  readonly isFileThere: (path: string) => Promise<boolean>
  readonly bundles: {
    settingsSnapshot(): Promise<StudioSettings>
    applyExtraSettings(settings: StudioSettings): Promise<unknown>
    applyMaterials(project: ProjectDocument): Promise<unknown>
  }
  /** Asks about unsaved work: false when the open project stays. */
  readonly confirmReplacement: () => Promise<boolean>
  readonly idFactory: () => string
  readonly now: () => string
}

/** What the operator has to know of a set that was taken over. */
export interface TakenOver {
  /** By name. */
  readonly missingDevices: readonly string[]
  readonly missingOverlays: readonly string[]
  /** Of pads: nothing else says that their files are gone. */
  readonly missingFiles: readonly string[]
  /** Those have kept their settings. */
  readonly hasLiveOutputs: boolean
  /** Whoever is heard on air goes on being heard, whatever the set says. */
  readonly hasKeptInputs: boolean
}

type DisplayNames = NonNullable<StudioBundle['displayNames']>
type Overlays = NonNullable<StudioParts['overlays']>

interface Change {
  run(): unknown
  takeBack(): unknown
}

/** What a bundle leaves out, or was never set, changes nothing. */
function change<Value>(next: Value, before: unknown, put: (value: NonNullable<Value>) => unknown): readonly Change[] {
  if (!next) return []
  return [{ run: () => put(next), takeBack: () => (before ? put(before as NonNullable<Value>) : undefined) }]
}

/** Makes the changes one after another. When one fails, those before it are taken back, the last one first. */
async function changeAll(changes: readonly Change[]): Promise<void> {
  const made: Change[] = []
  try {
    for (const each of changes) {
      await each.run()
      made.unshift(each)
    }
  } catch (error) {
    const failures: unknown[] = []
    for (const each of made) {
      try {
        await each.takeBack()
      } catch (failure) {
        failures.push(failure)
      }
    }
    if (failures.length === 0) throw error
    throw new AggregateError([error, ...failures], 'Не удалось полностью восстановить прежний набор.')
  }
}

/** Puts chosen parts of a bundle in the place of the studio's own. */
export function createStudioParts(options: StudioPartsOptions) {
  const { preferences, profiles, overlayCommands, output, listLiveOutputs, listDevices, isFileThere } = options
  const { bundles, confirmReplacement, idFactory, now } = options

  const profileOf = (name: ProfileName) => profiles.find((profile) => profile.name === name)
  const current = (name: ProfileName) => profileOf(name)?.snapshot?.() ?? preferences.get(name)
  /** Without a controller that works with it, a document only has to be stored. */
  const restore = (name: ProfileName) => {
    const profile = profileOf(name)
    return (value: unknown) => (profile ? profile.restoreProfile(value) : preferences.persist(name, value))
  }

  const stamp = () => ({ commandId: idFactory(), createdAt: now() })
  const replaceOverlays = ({ slots }: Overlays) =>
    overlayCommands.handle({ type: 'overlay.collection.replace.v1', ...stamp(), slots })

  const currentOverlays = async () => ((await preferences.readFresh('overlays')) ?? { slots: [] }) as Overlays

  function overlayChange(wanted: Overlays, before: Overlays, tell: (event: OverlayEvent) => void): Change {
    let shown: readonly number[] = []
    return {
      async run() {
        const event = await replaceOverlays(wanted)
        shown = event.hiddenSlots ?? []
        tell(event)
      },
      async takeBack() {
        await replaceOverlays(before)
        if (shown.length > 0) await overlayCommands.handle({ type: 'overlay.slots.show.v1', ...stamp(), slots: shown })
      },
    }
  }

  async function configureOutputs(document: unknown): Promise<void> {
    const { outputs = [] } = document as { readonly outputs?: readonly Readonly<Record<string, unknown>>[] }
    for (const { id: outputId, name, displayId, transform } of outputs)
      await output.command({ type: 'physical-configure', outputId, configuration: { name, displayId, transform } })
  }

  async function findMissingFiles(sampler: object): Promise<readonly string[]> {
    const banks = ownField(sampler, 'banks') as readonly {
      readonly slots: Readonly<Record<string, { readonly location: string }>>
    }[]
    const paths = new Set(banks.flatMap(({ slots }) => Object.values(slots).map(({ location }) => location)))
    const missing = [...paths].map(async (path) => ((await isFileThere(path)) ? [] : [fileNameOf(path)]))
    return (await Promise.all(missing)).flat()
  }

  /** Whoever opens pads or overlays during a show must not lose the hall, nor a whole set because of one device. */
  async function fitSettings(given: StudioSettings, sections: readonly SettingsSection[], displayNames: DisplayNames) {
    const chosen: StudioSettings = Object.fromEntries(Object.entries(given).filter(([name]) => isOneOf(sections)(name)))
    const live = await listLiveOutputs()
    const names = ['audio', 'output', 'audioInputs', 'externalAudio'] as const
    const current = Object.fromEntries(await Promise.all(names.map(async (name) => [name, await preferences.readFresh(name)])))
    const found = findDevices(chosen, displayNames, await listDevices())
    const settings = spareLiveOutputs(found.settings, current, live)
    return {
      settings,
      missing: found.missing,
      hasLiveOutputs: live.some(isDirection),
      hasKeptInputs: (['audioInputs', 'externalAudio'] as const).some((name) => chosen[name] && !settings[name]),
    }
  }

  async function settingsChanges(chosen: StudioSettings): Promise<readonly Change[]> {
    const document = async (name: SettingsDocument, put: (value: unknown) => unknown, initial?: object) =>
      change(chosen[name], chosen[name] && ((await preferences.readFresh(name)) ?? initial), put)
    const { broadcast, recording } = chosen
    // Where none was ever set, a microphone must not stay on either when this is taken back.
    const inputs = await document('audioInputs', restore('audioInputs'), {})
    const externalAudio = await document('externalAudio', restore('externalAudio'), {})
    const hasMicrophone = ownField(ownField(chosen.externalAudio, 'microphone'), 'enabled') === true
    const kept = { ...(broadcast && { broadcast }), ...(recording && { recording }) }
    // What is heard on air stays as it is, also when this is taken back.
    const keptRoutes = ownField(chosen.audio, 'keptRoutes')
    return [
      ...(await document('audio', (profile) => restore('audio')({ ...(profile as object), keptRoutes }))),
      ...(await document('midi', restore('midi'))),
      // The microphone and the inputs of sound desks keep each other out: whoever goes off makes room first.
      ...(hasMicrophone ? [...inputs, ...externalAudio] : [...externalAudio, ...inputs]),
      ...(await document('physicalOutputs', configureOutputs)),
      ...(await document('output', restore('output'))),
      ...(broadcast || recording ? change(kept, await bundles.settingsSnapshot(), bundles.applyExtraSettings) : []),
    ]
  }

  /**
   * All parts or none. `displayNames` come with the settings. Answers nothing when the operator keeps the open project: then
   * nothing has changed.
   */
  async function apply(
    parts: StudioParts,
    sections: readonly SettingsSection[],
    displayNames: DisplayNames = {},
  ): Promise<TakenOver | undefined> {
    const { materials, player, sampler, overlays, settings } = validateStudioParts(parts)
    if (materials && !(await confirmReplacement())) return undefined
    const fitted = settings && (await fitSettings(settings, sections, displayNames))
    let missingOverlays: readonly string[] = []
    await changeAll([
      ...change(player, current('player'), restore('player')),
      ...change(sampler, current('sampler'), restore('sampler')),
      ...(overlays
        ? [overlayChange(overlays, await currentOverlays(), (event) => (missingOverlays = event.unavailable ?? []))]
        : []),
      ...(fitted ? await settingsChanges(fitted.settings) : []),
      // An opened project can't be taken back.
      ...change(materials, null, bundles.applyMaterials),
      { run: preferences.flush, takeBack: () => {} },
    ])
    return {
      missingDevices: fitted?.missing ?? [],
      missingOverlays,
      missingFiles: sampler ? await findMissingFiles(sampler) : [],
      hasLiveOutputs: fitted?.hasLiveOutputs === true,
      hasKeptInputs: fitted?.hasKeptInputs === true,
    }
  }

  /** Stores what controllers still keep to themselves, so that a bundle carries what the operator hears and sees. */
  async function store(parts: readonly string[]): Promise<void> {
    // Settings of an older version do not say how the devices are called.
    const wanted = parts.includes('settings') ? [...parts, 'audio'] : parts
    for (const { name, snapshot } of profiles)
      if (snapshot && wanted.includes(name)) await preferences.persist(name, await snapshot())
    await preferences.flush()
  }

  return Object.freeze({ apply, store })
}

export type StudioPartsOwner = ReturnType<typeof createStudioParts>
