/** A slide show that runs where nobody but the studio sees and hears it. Slides are counted from 1. */
export interface RunningShow {
  readonly slideCount: number
  /** The program that sounds. */
  readonly processId: number
  /** Under this id its picture is captured. */
  readonly captureId: string
  /** A data address; may be empty. */
  readonly thumbnailUrl: string
  /** Whether its sound can be taken. If not, nobody hears it at all. */
  readonly canBeHeard: boolean
  readSlide(): Promise<number>
  /** These answer where the show stands then. Without a number it is the slide with which it begins: some leave out the first. */
  go(slide?: number): Promise<number>
  /** One click on or back, animations included. Behind the last click nothing happens. */
  click(direction: 'next' | 'previous'): Promise<number>
  /**
   * Whether anybody sees the show. Slides pass by themselves only then. For each audience the slide begins anew, with its films and
   * effects, unless somebody has clicked on since.
   */
  setAudience(present: boolean): Promise<number>
  setRunning(running: boolean): Promise<number>
  /** Settles when there is no show any more, whoever ended it. */
  readonly ended: Promise<void>
  end(): Promise<void>
}

export interface ShowOptions {
  readonly aspectRatio?: number | undefined
  /** Aborted when nobody waits for the show any more. One that runs already goes on. */
  readonly signal?: AbortSignal
}

/** Shows the first slide of a file. Fails with `PPTX_APP_UNAVAILABLE` where something for it is not installed. */
export type StartShow = (location: string, options: ShowOptions) => Promise<RunningShow>
