import type { AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { isManualClaim, manualClaimId } from '#domain/audio/audio-application-state.ts'
import { isSilentPage } from './page-states.ts'
import {
  claimOf,
  hasEnabledClaim,
  isMaterialClaim,
  isOnAir,
  ownerRootOf,
  type ClaimWish,
  type ProcessAudioClaim,
  type ProcessAudioEntry,
} from './process-audio-claim.ts'
import type { ProcessAudioEntries } from './process-audio-entries.ts'
import { familySignature, haveCommonProcess, processFamily, uniqueProcesses } from './process-family.ts'
import type { SoundProcessLink } from './sound-process-link.ts'

export type ClaimResult = { readonly ok: true; readonly sourceId?: string } | { readonly ok: false; readonly sourceId: null }

export interface ProcessAudioClaimingOptions {
  readonly entries: ProcessAudioEntries
  readonly link: SoundProcessLink
  readonly report: (error: unknown) => void
  /** Has an entry that has lost its sound start anew as soon as the page answers. */
  readonly bringBack: (entry: ProcessAudioEntry) => Promise<void>
}

const SCREEN_NAME = 'Звук всего экрана'
const GONE = new Set(['AUDIO_PROCESS_NOT_READY', 'AUDIO_PROCESS_REPLACED', 'AUDIO_PROCESS_EXITED'])

/** Materials go on air while the page stands still, and nobody asks for their sound a second time. */
const comesWithPage = ({ automatic }: ProcessAudioClaim, error: unknown) => automatic && isSilentPage(error)

/** Makes and drops claims, and keeps the captured processes those of their applications. Each call is a job of its own. */
export function createProcessAudioClaiming({ entries, link, report, bringBack }: ProcessAudioClaimingOptions) {
  const list = async () => (await link.call('list', {})) as readonly AudioProcessRow[]
  const describe = async (pid: number) => (await link.call('describe-process', { pid })) as AudioProcessRow

  /* ------------------------------------------------------------ processes come and go */

  /** Nothing when the process has ended. */
  async function describeLiving(pid: number): Promise<AudioProcessRow | undefined> {
    try {
      return await describe(pid)
    } catch (error) {
      if (GONE.has(errorCode(error) ?? '')) return undefined
      throw error
    }
  }

  /** The list and, before it, those processes of a source that are silent for a while and will play on. */
  async function withSilent({ processes, claims }: ProcessAudioEntry, list: readonly AudioProcessRow[]) {
    const wanted = new Set([...processes, ...claims.values()].map(({ pid }) => pid))
    for (const { pid } of list) wanted.delete(pid)
    const silent = await Promise.all([...wanted].map(describeLiving))
    // Only who plays says what it is called.
    const named = (row: AudioProcessRow) => processes.find((known) => haveCommonProcess([known], [row])) ?? row
    return [...silent.flatMap((row) => (row ? [named(row)] : [])), ...list]
  }

  /**
   * What was claimed for one process ends with it. Only the operator's routes belong to the application: its next process gets
   * them. Answers whether anything changed.
   */
  function passOn({ processes, claims }: ProcessAudioEntry, rows: readonly AudioProcessRow[]): boolean {
    let hasChanged = false
    for (const [id, claim] of [...claims]) {
      const known = processes.find(({ pid }) => pid === claim.pid)
      if (claim.ownerCoalitionId || rows.some((row) => row.pid === claim.pid && row.startedAt === (known ?? row).startedAt))
        continue
      hasChanged = claims.delete(id)
      const heir = isManualClaim(id) && known?.bundleId ? rows.find(({ bundleId }) => bundleId === known.bundleId) : undefined
      if (heir && !claims.has(manualClaimId(heir))) claims.set(manualClaimId(heir), { ...claim, pid: heir.pid })
    }
    return hasChanged
  }

  async function refreshFamily(entry: ProcessAudioEntry, list: readonly AudioProcessRow[]): Promise<void> {
    const rows = await withSilent(entry, list)
    const hasChanged = passOn(entry, rows)
    const claims = [...entry.claims.values()]
    const family = uniqueProcesses(
      claims.flatMap(({ pid, ownerRootPid, ownerCoalitionId }) =>
        processFamily(rows, pid, { treeOnly: ownerRootPid !== 0, coalitionId: ownerCoalitionId }),
      ),
    )
    if (family.length === 0) {
      if (entry.started) {
        entries.fail(entry, new Error('Приложение завершилось или перезапущено.'))
        await entries.sendState(entry)
      }
      return entries.drop(entry)
    }
    if (!entry.started) return
    if (familySignature(family) !== familySignature(entry.processes)) {
      const hasOwner = claims.some(({ ownerCoalitionId }) => ownerCoalitionId !== '')
      if (!hasOwner) await link.call('update', { sourceId: entry.id, processes: family })
      entry.processes = family
      if (hasOwner) return restart(entry)
    }
    if (hasChanged) await entries.sendState(entry)
  }

  async function restart(entry: ProcessAudioEntry): Promise<void> {
    entry.started = false
    try {
      await entries.start(entry)
    } catch (error) {
      await entries.sendState(entry)
      throw error
    }
  }

  /** Nobody has to wait for a slide show while there is no sound server: it is heard as soon as there is one. */
  const comesLater = ({ keepSuppression }: ProcessAudioEntry, error: unknown) =>
    keepSuppression && errorCode(error) === 'AUDIO_PROCESS_NOT_READY'

  /** The sound of an entry that has lost it. Nobody has to wait for silence either. */
  async function startAgain(entry: ProcessAudioEntry, ownerRootPid: number): Promise<void> {
    try {
      await entries.start(entry, ownerRootPid)
    } catch (error) {
      if (hasEnabledClaim(entry) && !comesLater(entry, error)) throw error
    }
  }

  const isLostShow = ({ keepSuppression, started, retainedSuppression, error }: ProcessAudioEntry) =>
    keepSuppression && !started && !retainedSuppression && error !== null

  /** Answers who plays, and who is captured and silent for a while. */
  async function refresh(): Promise<readonly AudioProcessRow[]> {
    const playing = await list()
    for (const entry of entries.all()) {
      if (isLostShow(entry)) await startAgain(entry, ownerRootOf(entry)).catch(() => {})
      if (!entry.screenCapture) await refreshFamily(entry, playing)
      else if (entry.started) await entries.refreshScreen(entry)
    }
    await entries.setCallers(playing.flatMap(({ pid, onCall }) => (onCall ? [pid] : [])))
    return uniqueProcesses([...playing, ...entries.all().flatMap(({ started, processes }) => (started ? processes : []))])
  }

  /* ------------------------------------------------------------ a claim on something new */

  interface Owner {
    readonly coalitionId: string
    readonly rootPid: number
  }

  async function findOwner(wish: ClaimWish, rows: readonly AudioProcessRow[]): Promise<Owner> {
    const { pid, ownerBundleId = '', ownerRootPid = 0, verifyWindowOwner } = wish
    const known = { coalitionId: '', rootPid: ownerRootPid }
    const row = rows.find((one) => one.pid === pid)
    if (ownerBundleId === '' || ownerRootPid !== 0 || row?.bundleId === ownerBundleId) return known
    const owner = await link.call('capture-owner', { pid })
    const id = ownField(owner, 'id')
    if (ownField(owner, 'bundleId') === ownerBundleId && typeof id === 'string' && id !== '') return { ...known, coalitionId: id }
    if (!row && verifyWindowOwner?.() === true) return { ...known, rootPid: pid }
    throw codedError('CAPTURE_AUDIO_OWNER_UNAVAILABLE', 'Не удалось определить звуковую группу приложения.')
  }

  interface Target {
    readonly processes: readonly AudioProcessRow[]
    readonly prearmPowerPoint: boolean
    readonly owner: Owner
  }

  async function findTarget(wish: ClaimWish, rows: readonly AudioProcessRow[]): Promise<Target> {
    if (wish.screenCapture) return { processes: [], prearmPowerPoint: false, owner: { coalitionId: '', rootPid: 0 } }
    const { pid, expectedStart } = wish
    const owner = await findOwner(wish, rows)
    let processes = processFamily(rows, pid, { treeOnly: owner.rootPid !== 0, coalitionId: owner.coalitionId })
    let prearmPowerPoint = false
    // What pauses has no sound for a while: programs are listened to all the time, and not only when they play. The decoders of
    // films never pause theirs.
    const mayPause = expectedStart !== undefined || (owner.rootPid !== 0 && (wish.prearmPowerPoint || wish.bus !== 'material'))
    if (processes.length === 0 ? wish.prearmPowerPoint : mayPause) {
      const row = await describe(pid)
      prearmPowerPoint = row.prearmPowerPoint === true && row.pid === pid
      const listed = processes.find((one) => one.pid === pid)
      if (prearmPowerPoint) processes = [listed ?? row, ...processes.filter((one) => one !== listed)]
    }
    if (processes.length === 0) throw codedError('AUDIO_PROCESS_NOT_READY', 'Приложение ещё не создало звуковой выход.')
    if (expectedStart !== undefined && !processes.some((row) => row.pid === pid && row.startedAt === expectedStart))
      throw codedError('AUDIO_PROCESS_REPLACED', 'Приложение перезапущено. Обновите список.')
    return { processes, prearmPowerPoint, owner }
  }

  const entryOf = (wish: ClaimWish, { processes }: Target) =>
    entries
      .all()
      .find((entry) =>
        wish.screenCapture ? entry.screenCapture : !entry.screenCapture && haveCommonProcess(entry.processes, processes),
      )

  async function startNew(entry: ProcessAudioEntry, claimId: string, wish: ClaimWish, rootPid: number): Promise<void> {
    try {
      await entries.startCapture(entry, rootPid)
    } catch (error) {
      if (!comesLater(entry, error)) throw error
      entries.fail(entry, error)
      return
    }
    const claim = entry.claims.get(claimId)
    if (claim && wish.isCurrent?.() === false) entry.claims.set(claimId, { ...claim, enabled: false, takesOutput: false })
    await entries.finishStart(entry)
    if (entry.screenCapture && !isOnAir(entry)) await entries.publish([entry])
  }

  async function addClaim(claimId: string, wish: ClaimWish): Promise<ClaimResult> {
    const isOver = () => wish.observation === true && wish.isCurrent?.() === false
    const over = { ok: false, sourceId: null } as const
    if (isOver()) return over
    const rows = wish.screenCapture ? [] : await refresh()
    if (isOver()) return over
    const target = await findTarget(wish, rows)
    const { processes, prearmPowerPoint, owner } = target
    const existing = entryOf(wish, target)
    const name = wish.screenCapture ? SCREEN_NAME : wish.ownerName || (processes[0]?.name ?? '')
    const entry = existing ?? entries.add({ name, screenCapture: wish.screenCapture ?? false, processes, prearmPowerPoint })
    const claim = claimOf({ ...wish, ownerRootPid: owner.rootPid }, owner.coalitionId)
    entry.claims.set(claimId, claim)
    try {
      await entries.protect(entry)
      if (isMaterialClaim(claim)) await entries.refreshScreens()
      if (entry.screenCapture && !isOnAir(entry)) await entries.publish([entry])
      else if (!existing) await startNew(entry, claimId, wish, owner.rootPid)
      else if (!entry.started || entry.error !== null) await startAgain(entry, owner.rootPid)
      else await entries.sendState(entry)
    } catch (error) {
      if (comesWithPage(claim, error)) {
        if (!existing) entries.fail(entry, error)
        void bringBack(entry)
        throw error
      }
      entry.claims.delete(claimId)
      if (existing) return entries.undo(entry, error)
      await entries.drop(entry).catch(report)
      throw error
    }
    return { ok: true, sourceId: entry.id }
  }

  /* ------------------------------------------------------------ a claim that is there already */

  async function changeClaim(
    entry: ProcessAudioEntry,
    claimId: string,
    old: ProcessAudioClaim,
    wish: ClaimWish,
  ): Promise<ClaimResult> {
    const ownerRootPid = wish.ownerRootPid || (wish.pid === old.pid ? old.ownerRootPid : 0)
    const claim = claimOf({ ...wish, ownerRootPid }, old.ownerCoalitionId)
    entry.claims.set(claimId, claim)
    try {
      await entries.protect(entry)
      if (isMaterialClaim(claim)) await entries.refreshScreens()
      const isRunning = entry.started && entry.error === null
      // Others are heard by themselves again where it is muted.
      if (entry.screenCapture && (isRunning || !isOnAir(entry))) await entries.publish([entry])
      else if (!isRunning) await startAgain(entry, wish.ownerRootPid ?? 0)
      else await entries.sendState(entry)
    } catch (error) {
      if (comesWithPage(claim, error)) {
        void bringBack(entry)
        throw error
      }
      entry.claims.set(claimId, old)
      return entries.undo(entry, error)
    }
    return { ok: true, sourceId: entry.id }
  }

  async function remove(claimId: string): Promise<ClaimResult> {
    const entry = entries.ofClaim(claimId)
    const claim = entry?.claims.get(claimId)
    if (!entry || !claim) return { ok: true }
    entry.claims.delete(claimId)
    if (isMaterialClaim(claim)) await entries.refreshScreens()
    if (entry.claims.size > 0) {
      await (entry.screenCapture ? entries.publish([entry]) : entries.sendState(entry))
      return { ok: true }
    }
    await entries.drop(entry)
    if (entry.screenCapture) await entries.publish(entries.all())
    return { ok: true }
  }

  return Object.freeze({
    refresh,
    describe: describeLiving,
    async set(claimId: string, wish: ClaimWish): Promise<ClaimResult> {
      const entry = entries.ofClaim(claimId)
      const old = entry?.claims.get(claimId)
      if (entry && old?.pid === wish.pid) return changeClaim(entry, claimId, old, wish)
      // The same window belongs to another process now.
      if (old) await remove(claimId)
      return addClaim(claimId, wish)
    },
    remove,
  })
}

export type ProcessAudioClaiming = ReturnType<typeof createProcessAudioClaiming>
