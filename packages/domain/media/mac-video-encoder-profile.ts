import type { EncoderProfile } from '#contracts/media/encoded-packets.ts'

const longerSide = ({ width, height }: EncoderProfile) => Math.max(width, height)
const shorterSide = ({ width, height }: EncoderProfile) => Math.min(width, height)

/** Fills the hardware encoder by itself. */
const isUltraHigh = (profile: EncoderProfile) =>
  profile.fps === 60 && profile.width * profile.height >= 3840 * 2160 && longerSide(profile) <= 4096

/** Leaves the hardware encoder to the other output when that needs all of it and this one is small enough to do without. */
export function macVideoEncoderProfile(profile: EncoderProfile, peer: EncoderProfile | undefined): EncoderProfile {
  const isSmall = longerSide(profile) <= 1920 && shorterSide(profile) <= 1080
  return isSmall && peer && isUltraHigh(peer) ? { ...profile, hardwareAcceleration: 'software' } : profile
}
