/** Twice what a card shows, for fine screens. Every picture of a project keeps one in memory. */
export const THUMBNAIL = Object.freeze({ width: 320, height: 180 })
