/** A file in the state in which somebody has read it. */
export interface SavedFile {
  readonly place: string
  /** It lies somewhere else now: the project has a copy of its own, which stays what it is when the first one is saved anew. */
  relocate(location: string): void
  /** Whether somebody has saved it anew since. */
  isOutdated(): Promise<boolean>
}
