import { build, planOf } from '../composition/composition.ts'
import { PAGE_STEPS } from './page-plan.ts'
import { createPageRoot } from './page-root.ts'
import { PAGE_SECTIONS } from './sections/index.ts'

if (!window.lyrStudio2) throw new Error('PROJECT_SHELL_BRIDGE_UNAVAILABLE')
// The browser begins its sound when it is first asked for it, and takes half a second: meanwhile the desk is built.
navigator.mediaDevices?.enumerateDevices().catch(() => undefined)
await build(createPageRoot(window, window.lyrStudio2), planOf(PAGE_STEPS, PAGE_SECTIONS))
