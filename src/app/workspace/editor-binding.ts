/*
 * Ties a document's tab to the editor component that shows it. The binding is built first, from a
 * context that reads the tab and whose services write changes back to it. Once the component is
 * mounted, what it exposes comes to bindEditorSurface, which makes it the tab's session, and comes
 * again as nothing when the editor goes. The document's work record keeps the exposed object and
 * its read-only state, so that a repeated report isn't taken for a new editor.
 */
import { markRaw } from 'vue'
import type { EditorBinding, EditorBindingContext } from '@/core/artifacts'
import { requestPresentationLandscape } from '../host/landscape'
import type { DocumentTab } from './document-tab'
import { watchRevisions, stopFollowing } from './kept/draft-keeping'
import { restoreComments } from './kept/kept-comments'
import { refreshPreview } from './kept/document-previews'
import { enterEditing } from './phone/phone-editing'
import { formatRow, reportError, type Workspace, workOf } from './workspace'

/** What an editor learns about its document and may call. Reads the tab as it is now. */
export function buildBindingContext(workspace: Workspace, tab: DocumentTab): EditorBindingContext {
  // A format that isn't editable gets the role of viewer everywhere. An editable one on a phone
  // stays read-only until mobileMode is 'editing', yet keeps the role of editor.
  const { editable } = formatRow(workspace, tab.format)
  const { phone } = workspace.state
  // Without loans there is no font resolver, and the services are just those written out below.
  // These come after the spread, so they win over a lent service of the same name.
  const { loans } = workspace
  return {
    artifactId: tab.id,
    fileName: tab.fileName,
    source: tab.source,
    isUnsaved: tab.isUnsaved,
    modelValue: tab.modelValue,
    role: editable ? 'editor' : 'viewer',
    readonly: !editable || (phone && tab.mobileMode !== 'editing'),
    headerMode: 'compact',
    ribbonMode: phone ? 'mobile' : 'desktop',
    fontResolver: loans?.fontResolver,
    services: {
      ...loans?.servicesFor(tab.id),
      updateSource: (source) => (tab.source = source),
      updateModelValue: (value) => (tab.modelValue = value),
      updateFileName: (fileName) => (tab.fileName = fileName),
      reportError(error) {
        // Why a document can't be opened stands in its place already.
        const { exposed } = workOf(workspace, tab)
        const shown = (exposed as { readonly getLoadError?: () => unknown } | undefined)?.getLoadError?.()
        // Compared by identity: another error object with the same text is still reported.
        if (shown !== error) reportError(workspace, error)
      },
    },
  }
}

/** The component that shows a document, and its properties. */
export function createEditorBinding(workspace: Workspace, tab: DocumentTab): EditorBinding {
  const contribution = workspace.registry.require(tab.format)
  const { component, props } = contribution.createBinding(buildBindingContext(workspace, tab))
  // The phone's properties come last and so override those of the contribution.
  return { component: markRaw(component), props: { ...props, ...phoneProps(workspace, tab) } }
}

function phoneProps({ platform, state }: Workspace, tab: DocumentTab): Readonly<Record<string, unknown>> {
  // Asked before the phone check, as it depends on the platform: a mobile device gets the touch
  // form even where state.phone is false.
  if (tab.format === 'epub' && platform.mobile) return { form: 'touch', hostNavigation: true }
  if (!state.phone) return {}
  switch (tab.format) {
    case 'xlsx':
      return { allowDimensionResize: true }
    case 'markdown': {
      const viewMode = tab.mobileMode === 'reading' ? 'preview' : 'source'
      return { viewMode, leftPanel: false, rightPanel: false, statusBar: false }
    }
    case 'pptx':
      return { requestLandscape: requestPresentationLandscape }
    case 'docx':
      return { view: 'web', showRuler: false, webViewportMinHeight: 0 }
    default:
      return {}
  }
}

/** Makes a mounted editor the session of its document; called with nothing when the editor goes away. */
export function bindEditorSurface(workspace: Workspace, tab: DocumentTab, exposed: unknown): void {
  const work = workOf(workspace, tab)
  if (!exposed) {
    // A second call with nothing must not unmount again.
    if (!work.exposed) return
    work.exposed = undefined
    stopFollowing(workspace, tab)
    workspace.registry.unmount(tab.id)
    tab.editor = undefined
    return
  }
  const context = buildBindingContext(workspace, tab)
  // The reference is reported again with each rendering, and so when a phone goes from reading to editing.
  const isKnown = work.exposed === exposed
  // When a phone goes from reading to editing, the object is the same but readonly turns from true
  // to false, so the editor is mounted again with the new context.
  if (isKnown && work.boundReadonly === context.readonly) return
  work.exposed = exposed
  work.boundReadonly = context.readonly
  const editor = workspace.registry.mount(tab.format, context, exposed)
  tab.editor = editor && markRaw(editor)
  if (!editor) return
  watchRevisions(workspace, tab)
  // Mounting the same object again must not restore comments a second time.
  if (!isKnown) {
    void restoreComments(workspace, tab)
    void refreshPreview(workspace, tab)
  }
  if (tab.mobileAutofocusPending && tab.id === workspace.state.activeId) {
    // Cleared before editing starts, so that a later binding doesn't take the focus again. A tab
    // in the background keeps its flag.
    tab.mobileAutofocusPending = false
    void enterEditing(workspace, tab, { focusText: true })
  }
}
