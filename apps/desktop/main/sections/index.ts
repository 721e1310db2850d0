import type { MainSection } from '../root.ts'
import { windowSection } from './window.ts'

/** Every domain's share of the plan. A new domain is a new file and a line here. */
export const SECTIONS: readonly MainSection[] = [windowSection]
