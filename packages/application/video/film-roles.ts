import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { Activation } from './decoder-sounding.ts'
import type { RunningDecoder } from './running-decoders.ts'

/** What the scenes have made of a decoder. */
export interface FilmRole {
  /** Under way or in line. */
  seeks: number
  /** How often somebody has said whether it is to play: only the newest counts, however long a seek before it takes. */
  playOrders: number
  activation: Activation | undefined
  usedInScene: boolean
  /** Pictures that hold it, but for those of Previews. */
  visualReferences: number
  /** It stands on Preview again, and moves only for a picture of it that is still on air. */
  isLeaving: boolean
}

/** Remembers of every film where the scenes have put it, and says what its decoder does once nobody needs it. */
export function createFilmRoles() {
  const roles = new WeakMap<RunningDecoder, FilmRole>()

  function roleOf(decoder: RunningDecoder): FilmRole {
    const known = roles.get(decoder)
    if (known) return known
    const role = { seeks: 0, playOrders: 0, activation: undefined, usedInScene: false, visualReferences: 0, isLeaving: false }
    roles.set(decoder, role)
    return role
  }

  const playsHidden = (decoder: RunningDecoder) => roleOf(decoder).activation?.settings['pauseOnHide'] === false

  return Object.freeze({
    of: roleOf,
    playsHidden,
    /** Where it stands now, also when no scene has said so yet. */
    activationOf(decoder: RunningDecoder): Activation {
      const { request, active } = decoder
      const { playing = false, settings = request.settings } = roleOf(decoder).activation ?? {}
      return { surface: request.surface, active, playing, settings: deepCopy(settings) }
    },
    assign(decoder: RunningDecoder, activation: Activation): void {
      const role = roleOf(decoder)
      role.activation = activation
      role.usedInScene ||= activation.active
      if (playsHidden(decoder)) decoder.whenIdle = activation.playing ? 'plays' : 'rests'
      else decoder.whenIdle = role.usedInScene ? 'ends' : 'rests'
    },
  })
}

export type FilmRoles = ReturnType<typeof createFilmRoles>
