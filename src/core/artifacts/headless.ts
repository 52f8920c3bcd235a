/*
 * Hands a batch of commands to the document's AI interface and compares the revision read before
 * the call with the one read after it, so that a write can be told from a call that changed
 * nothing.
 */
import type { ArtifactCommand, ArtifactRevision, ExecuteOptions, ExecuteRequest, ExecuteResult } from './session'

/** Runs commands on a document without a screen. Its revision tells whether they wrote anything. */
export async function executeWithoutScreen(
  { commands, baseRevision, summary, diagnostics }: ExecuteRequest,
  options: ExecuteOptions | undefined,
  document: { getRevision(): ArtifactRevision },
  ai: {
    executeCommands(commands: readonly ArtifactCommand[], options: Readonly<Record<string, unknown>>): Promise<unknown>
  },
): Promise<ExecuteResult> {
  const before = document.getRevision()
  // A base revision goes along only when it is a number; a text revision is left out. The options
  // are spread last, so a field of the same name in them wins.
  const result = await ai.executeCommands(commands, {
    ...(typeof baseRevision === 'number' && { baseRevision }),
    ...(summary !== undefined && { summary }),
    ...(diagnostics !== undefined && { diagnostics }),
    ...options,
  })
  const revision = document.getRevision()
  return { result, revision, wrote: revision !== before, noop: revision === before }
}
