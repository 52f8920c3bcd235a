import { createApp } from 'vue'
import { AgentLink } from '@/core/artifacts'
import { hearEventsAfterClockIsSetBack, lendRandomIds } from '@/core/host'
import { lendPictureDecoder } from '@/graphics/pictures/view'
import { installInterfaceLetters } from '@/text/fonts/view'
import { isMissingPart } from '@/ui/base'
import { CoauthoringLink } from './workspace/coauthoring-link'
import { createWorkspace, reportError, type WorkspaceOptions } from './workspace/workspace'
import WorkspaceRoot from './workspace/WorkspaceRoot.vue'

/** Shows the workspace in an element of the page. */
export function startWorkspace(element: string | Element, options?: WorkspaceOptions): void {
  lendRandomIds()
  hearEventsAfterClockIsSetBack()
  lendPictureDecoder('heic', async (photo) => (await import('@/image')).decodeHeicSoon(photo))
  lendPictureDecoder('tiff', async (scan) => {
    const { decodeTiffPage } = await import('@/core/kernels')
    return (await decodeTiffPage(new Uint8Array(await scan.arrayBuffer()))).blob
  })
  const workspace = createWorkspace(options)
  const app = createApp(WorkspaceRoot, { workspace })
  // Whoever has pressed a button for a part that can't be fetched would wait for it in vain.
  app.config.errorHandler = (error) => (isMissingPart(error) ? reportError(workspace, error) : console.error(error))
  app.mount(element)
  void installInterfaceLetters()
  // The way in for connected AI applications: the host's connection, or scripts of this page's own origin.
  Object.assign(window, { vornhallAgent: new AgentLink(workspace.registry) })
  // The same for a host with a co-authoring service.
  Object.assign(window, { vornhallCoauthoring: new CoauthoringLink(workspace) })
}
