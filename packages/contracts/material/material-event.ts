import type { Failure } from '../core/coded-error.ts'
import type { DomainEvent } from '../core/envelopes.ts'
import type { MaterialSurface } from '../presentation/material-surfaces.ts'
import type { Material } from '../project/project-document.ts'

/** Without the project, which is told apart: a copy of it for each of a thousand materials would be too much. */
export interface MaterialReadyEvent<Domain extends string> extends DomainEvent<`${Domain}.ready.v1`> {
  readonly material: Material
}

export interface MaterialRemovedEvent<Domain extends string> extends DomainEvent<`${Domain}.removed.v1`> {
  readonly materialId: string
}

interface MaterialPreparingEvent<Domain extends string> extends DomainEvent<`${Domain}.preparing.v1`> {
  readonly materialId: string
  /** The path of its file, or its name where nobody knows the path. */
  readonly location: string
}

interface MaterialFailedEvent<Domain extends string> extends DomainEvent<`${Domain}.failed.v1`> {
  readonly materialId: string
  /** Set when it can be shown, but its show failed there. */
  readonly surface?: MaterialSurface
  readonly error: Failure
}

/** What is told alike of materials of every kind, under the name of their domain. */
export type MaterialLibraryEvent<Domain extends string> =
  | MaterialPreparingEvent<Domain>
  | MaterialFailedEvent<Domain>
  | MaterialRemovedEvent<Domain>
  | DomainEvent<`${Domain}.library.reset.v1`>
