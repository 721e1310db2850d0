import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { DeckLinkInputs } from '#contracts/capture/deck-link.ts'

/**
 * The driver of these cards may not be passed on with the studio. Whoever has it names the component that reads the cards
 * through it: a module with the operations of `DeckLinkInputs`.
 */
const componentPath = () => process.env['LYR_DECKLINK_INPUT'] ?? ''

export const hasDeckLink = (): boolean => existsSync(componentPath())

/** Throws when the component is not there or does not fit this machine. */
export const loadDeckLink = (): DeckLinkInputs => createRequire(import.meta.url)(componentPath())
