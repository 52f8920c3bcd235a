/*
 * Maps the context that the workspace binds an editor with to the props the editor takes. Optional
 * services become a key only when they are there, so an editor sees no key rather than one that
 * holds undefined. The viewer role makes the editor readonly whatever the flag says, and withholds
 * the new-file handler. Failure reporting is a separate object, for editors that want it.
 */
import type { EditorBindingContext } from '@/core/artifacts'
import { recoveryUseOf } from '@/ui/versions'
import type { DocumentProps } from './document-props'
import { wasShown } from './open-document'

/** What the workspace gives every editor; a format's contribution adds its own. */
export function workspaceProps({
  source,
  isUnsaved,
  fileName,
  fontResolver,
  headerMode,
  ribbonMode,
  role,
  readonly,
  services,
}: EditorBindingContext): DocumentProps & { readonly source: Blob | null; readonly onNewFile?: unknown } {
  const { actor, aiResourceOptions, aiContentTransfer, recoveryStore, resetFileIdentity } = services
  return {
    source: source ?? null,
    fileName,
    headerMode,
    ribbonMode,
    readonly: readonly || role === 'viewer',
    recoveryEnabled: recoveryUseOf({ role, ribbonMode }),
    aiAutoScroll: false,
    commands: true,
    ...(isUnsaved && { isUnsaved }),
    ...(fontResolver && { fontResolver }),
    ...(actor ? { currentUser: actor as DocumentProps['currentUser'] } : {}),
    ...(aiResourceOptions && { aiOptions: aiResourceOptions }),
    ...(aiContentTransfer && { aiContentTransfer }),
    ...(recoveryStore && { recoveryStore }),
    ...(resetFileIdentity && role !== 'viewer' && { onNewFile: resetFileIdentity }),
  }
}

/** For editors whose workspace tells of the failures that they only report. */
export function tellingFailures({ services: { reportError } }: EditorBindingContext) {
  // An error that wasShown recognises goes no further, so reportError gets only the others.
  // Without reportError the answer is empty and sets no handler.
  return reportError ? { onError: (error: unknown) => void (wasShown(error) || reportError(error)) } : {}
}
