import { createApp } from 'vue'
import { AgentLink } from '@/core/artifacts'
import { hearEventsAfterClockIsSetBack, lendRandomIds } from '@/core/host'
import { lendPhotoDecoder } from '@/graphics/pictures/view'
import { installInterfaceLetters } from '@/text/fonts/view'
import { CoauthoringLink } from './workspace/coauthoring-link'
import { createWorkspace, type WorkspaceOptions } from './workspace/workspace'
import WorkspaceRoot from './workspace/WorkspaceRoot.vue'

/** Shows the workspace in an element of the page. */
export function startWorkspace(element: string | Element, options?: WorkspaceOptions): void {
  lendRandomIds()
  hearEventsAfterClockIsSetBack()
  lendPhotoDecoder(async (photo) => (await import('@/image')).decodeHeic(photo))
  const workspace = createWorkspace(options)
  createApp(WorkspaceRoot, { workspace }).mount(element)
  void installInterfaceLetters()
  // The way in for connected AI applications: the host's connection, or scripts of this page's own origin.
  Object.assign(window, { vornhallAgent: new AgentLink(workspace.registry) })
  // The same for a host with a co-authoring service.
  Object.assign(window, { vornhallCoauthoring: new CoauthoringLink(workspace) })
}
