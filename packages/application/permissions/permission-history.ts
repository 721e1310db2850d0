import { isRecord } from '#contracts/core/shape.ts'

export type RememberedPermission = 'audio' | 'automation'

export interface PermissionHistoryOptions {
  readonly store: {
    read(name: 'macPermissions'): Promise<unknown>
    write(name: 'macPermissions', value: object): Promise<unknown>
  }
  /** How the operating system's permission keeper knows this build. Without it nothing is remembered. */
  readonly identity: string | undefined
  readonly onError: (error: unknown) => void
}

/** Remembers grants that the system does not tell without a try. Another build of the studio starts without them. */
export function createPermissionHistory({ store, identity, onError }: PermissionHistoryOptions) {
  const granted = new Set<RememberedPermission>()
  const loaded = load()

  async function load(): Promise<void> {
    if (!identity) return
    try {
      const stored = await store.read('macPermissions')
      if (!isRecord(stored) || stored.identity !== identity) return
      for (const name of ['audio', 'automation'] as const) if (stored[name] === true) granted.add(name)
    } catch (error) {
      onError(error)
    }
  }

  return Object.freeze({
    async has(name: RememberedPermission): Promise<boolean> {
      await loaded
      return granted.has(name)
    },
    async record(name: RememberedPermission, isGranted: boolean): Promise<void> {
      if (!identity) return
      await loaded
      if (granted.has(name) === isGranted) return
      if (isGranted) granted.add(name)
      else granted.delete(name)
      const value = { audio: granted.has('audio'), automation: granted.has('automation'), identity }
      await store.write('macPermissions', value).catch(onError)
    },
  })
}

export type PermissionHistory = ReturnType<typeof createPermissionHistory>
