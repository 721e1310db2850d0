/** What every command carries. `type` reads domain, verb and version, as in "scene.take.v1". */
export interface CommandEnvelope<Type extends string = string, Payload = unknown> {
  readonly type: Type
  readonly commandId: string
  readonly createdAt: string
  readonly correlationId?: string
  readonly version?: 1
  readonly directionId?: string
  readonly payload?: Payload
}

/** What every event carries. `type` reads domain, thing, verb and version, as in "scene.program.committed.v1". */
export interface DomainEvent<Type extends string = string> {
  readonly type: Type
  readonly [field: string]: unknown
}

/** A held resource. `release()` may be called twice. */
export interface ResourceLease {
  release(): void | Promise<void>
}
