/*
 * Makes what a workspace lends to its editors: one font resolver and one AI host for all
 * documents, and for each document its services by artifact id.
 */
import type { EditorServices } from '@/core/artifacts'
import { createMemoryAiHost } from '@/core/ai'
import { createOpenFontResolver } from '@/text/fonts/view'
import { saveDraftNow } from './kept/draft-keeping'
import { loadFormatContributions } from './formats/format-loaders'
import type { AppFormat } from './formats/format-table'
import { recoveryStoreOf } from './kept/kept-operations'
import { type EditorLoans, findTab, type Workspace } from './workspace'

export function createEditorLoans(workspace: Workspace): EditorLoans {
  const host = createMemoryAiHost({
    async saveDocument(artifactId) {
      const tab = findTab(workspace, artifactId)
      if (!tab) throw new Error(`Artifact ${artifactId} is not open.`)
      await saveDraftNow(workspace, tab)
    },
  })
  const loadEditor: EditorServices['loadEditor'] = async (format) => {
    // The registry knows a format only after its contributions are registered, so loading must be
    // awaited before the lookup.
    await loadFormatContributions(workspace, format as AppFormat)
    return workspace.registry.get(format)
  }
  return {
    fontResolver: createOpenFontResolver(),
    // The loader and the recovery store come after the host's services and replace any of the same
    // name.
    servicesFor: (artifactId) => ({
      ...host.servicesFor(artifactId),
      loadEditor,
      recoveryStore: recoveryStoreOf(workspace, artifactId),
    }),
  }
}
