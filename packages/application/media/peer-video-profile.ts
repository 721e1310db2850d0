import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { EncoderProfile } from '#contracts/media/encoded-packets.ts'

/** What an output is doing. */
export interface OutputInUse {
  readonly state: string
  readonly profile: EncoderProfile | undefined
}

export interface SavedStream {
  readonly profile: EncoderProfile
  readonly destinations: readonly {
    readonly enabled: boolean
    readonly endpointConfigured: boolean
    readonly secretConfigured: boolean
  }[]
}

export interface PeerVideoProfileOptions {
  readonly recording: () => OutputInUse | undefined
  readonly stream: () => OutputInUse | undefined
  readonly savedRecording: () => Promise<EncoderProfile | undefined>
  readonly savedStream: () => Promise<SavedStream>
}

const RECORDING = ['preparing', 'recording', 'finalizing']
const STREAMING = ['connecting', 'live', 'reconnecting', 'stopping']

/** What the other output encodes, or would if it started now. */
export function createPeerVideoProfile({ recording, stream, savedRecording, savedStream }: PeerVideoProfileOptions) {
  async function find(destination: EncodedDestination): Promise<EncoderProfile | undefined> {
    const [peer, states] = destination === 'stream' ? [recording(), RECORDING] : [stream(), STREAMING]
    if (peer && states.includes(peer.state)) return peer.profile
    if (destination === 'stream') return savedRecording()
    const saved = await savedStream()
    const isReady = saved.destinations.some((row) => row.enabled && row.endpointConfigured && row.secretConfigured)
    return isReady ? saved.profile : undefined
  }

  return async function peerVideoProfile(destination: EncodedDestination): Promise<EncoderProfile | undefined> {
    try {
      return await find(destination)
    } catch (error) {
      console.error('[LYR2 PEER OUTPUT PROFILE UNAVAILABLE]', errorCode(error) ?? errorMessage(error))
      return undefined
    }
  }
}
