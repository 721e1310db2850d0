import type { ProjectStateCoordinator } from '../project/project-state-coordinator.ts'

/** The open project as a direction's scene sees it: `workspace.scene` is its own. */
export interface SceneProject extends Pick<ProjectStateCoordinator, 'snapshot' | 'updateActive'> {
  /** Changes whenever another project becomes the open one. */
  sessionToken(): unknown
}
