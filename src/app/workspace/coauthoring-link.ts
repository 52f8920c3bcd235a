import type { CollaborationAdapter } from '@/core/collaboration'
import { AppFailure } from '../failure'
import { findTab, type Workspace, workOf } from './workspace'

interface SharedEditor {
  joinCollaboration?(adapter: CollaborationAdapter, options?: object): Promise<unknown>
  connectCollaboration?(adapter: CollaborationAdapter, options?: object): Promise<unknown>
}

/** For a host that has a co-authoring service: shares open documents through it. */
export class CoauthoringLink {
  constructor(private readonly workspace: Workspace) {}

  /** Gives the shared session of the editor, whose `leave` ends it. The options are those of the document's format. */
  async join(artifactId: string, adapter: CollaborationAdapter, options?: object): Promise<unknown> {
    const tab = findTab(this.workspace, artifactId)
    const editor = tab && (workOf(this.workspace, tab).exposed as SharedEditor | undefined)
    const join = editor?.connectCollaboration ?? editor?.joinCollaboration
    if (!join) throw new AppFailure('coauthoring.notShareable')
    return join(adapter, options)
  }
}
