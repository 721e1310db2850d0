import { build, planOf } from '../composition/composition.ts'
import { PAGE_STEPS } from './page-plan.ts'
import { createPageRoot } from './page-root.ts'
import { PAGE_SECTIONS } from './sections/index.ts'

if (!window.lyrStudio2) throw new Error('PROJECT_SHELL_BRIDGE_UNAVAILABLE')
await build(createPageRoot(window, window.lyrStudio2), planOf(PAGE_STEPS, PAGE_SECTIONS))
