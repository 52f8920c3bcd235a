/*
 * Builds the two groups of functions through which a host works with an open editor: one for the
 * document's content, one for the view. Most of them pass the call on to the controller or the
 * editor, and values held in refs are read when a function is called, so an answer reflects that
 * moment. Zone ids go through one lookup that turns them into a zone with its blocks before
 * anything is exported. Inserting a document and importing styles run in a wrapper that emits a
 * failure as the editor's error event and then passes it to the caller.
 */
import { headerFooterZoneId, WordEditorError } from '@/word/model'
import { prepareDocxClone } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import { EXPORT_FORMATS } from '../output/save'
import { asError } from '../writing/write-dispatch'
import { type HostZone, resolvedZones } from '../zones/zone-config'

type Controller = DocxEditorController['controller']
/**
 * The controller's own parameter list: index 0 is the zone, 1 the format, 2 the options.
 * Signatures below are taken from it and so follow the controller when it changes.
 */
type Exported = Parameters<Controller['exportZoneComponent']>

/** What hosts read of the open document, take out of it and bring into it. */
export function documentMembers(editor: DocxEditorController) {
  const { controller, snapshot } = editor

  /** A zone by its id in the host's list, or by that in the document. */
  function zoneOf(id: string): Exported[0] {
    const items = editor.props.zones?.items ?? []
    // The first entry that matches by either id wins, so an id that equals another entry's zoneId
    // finds whichever comes earlier in the host's list.
    const own = items.find((one) => one.id === id || one.zoneId === id)
    // Headers and footers are answered before the check for blocks below: their zone has an empty
    // blockIds and would otherwise end as NotFound. It is available even if the host's list
    // doesn't name it.
    if (id === headerFooterZoneId || own?.zoneId === headerFooterZoneId) {
      return { id: headerFooterZoneId, name: own?.name ?? 'Headers & footers', blockIds: [] }
    }
    // An id that the host didn't list is tried as the id of a zone in the document, with read
    // access.
    const wanted: HostZone = own ?? { id, zoneId: id, access: 'readonly' }
    const [zone] = resolvedZones([wanted], snapshot.value.document)
    // Covers both a zone that couldn't be resolved and one that resolved to no blocks.
    if (!zone?.blockIds?.length) throw new WordEditorError('NotFound', 'Zone not found.')
    // A zone without a name goes by its id.
    return { ...zone, name: zone.name ?? zone.id, blockIds: zone.blockIds }
  }
  // Not async, so an unknown id throws at the call itself. getZoneContent below is async and turns
  // the same error into a rejected promise.
  const exportZone = (id: string, format: Exported[1], options?: Exported[2]) =>
    controller.exportZoneComponent(zoneOf(id), format, options)

  /** The host hears of a failure, and the caller gets it. */
  async function told<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    try {
      // The await is needed: if the promise were returned as it is, its rejection would bypass the
      // catch and the host would hear nothing.
      return await work()
    } catch (reason) {
      // The event and the caller get the same error object, whatever kind of value was thrown.
      const error = asError(reason)
      editor.emit('error', error)
      throw error
    }
  }

  return {
    // Called on the controller instead of handing out its method, so `this` stays bound when a
    // host detaches the function.
    getPlainText: () => controller.getPlainText(),
    getOutline: () => controller.getOutline(),
    getComments: () => snapshot.value.document.comments,
    getContentControls: () => controller.getContentControls(),
    getContentControl: (id: string) => controller.getContentControl(id),
    readCustomXmlPart: (selector: Parameters<Controller['readCustomXmlPart']>[0]) =>
      controller.readCustomXmlPart(selector),
    getSelectionFormat: () => editor.selectionFormat.value,
    getReviewPolicy: () => controller.getReviewPolicy(),
    // A document without zones gives an empty list, so hosts needn't check for undefined.
    getDocumentZones: () => snapshot.value.document.zones ?? [],
    getZoneContent: async (id: string, format: Exported[1] = 'text') => (await exportZone(id, format)).text(),
    exportZone,
    getContentUnits: (...given: Parameters<Controller['getContentUnits']>) => controller.getContentUnits(...given),
    exportContentUnits: (...given: Parameters<Controller['exportContentUnits']>) =>
      controller.exportContentUnits(...given),
    exportSelectionAsDocx: (...given: Parameters<Controller['exportSelectionAsDocx']>) =>
      controller.exportSelectionAsDocx(...given),
    exportContentSelectionAsDocx: (...given: Parameters<Controller['exportContentSelectionAsDocx']>) =>
      controller.exportContentSelectionAsDocx(...given),
    exportDrawing: (...given: Parameters<Controller['exportDrawing']>) => controller.exportDrawing(...given),
    registerMediaAsset: (...given: Parameters<Controller['registerMediaAsset']>) =>
      controller.registerMediaAsset(...given),
    picturesSharingMedia: (pictureId: string) => controller.picturesSharingMedia(pictureId),
    replacePictureMedia: (...given: Parameters<Controller['replacePictureMedia']>) =>
      controller.replacePictureMedia(...given),
    // insertPictures takes a list, so the single picture is wrapped in one.
    insertPicture: (picture: Blob) => editor.insertPictures([picture]),
    /** At the selection, unless the options name another place. */
    insertDocument: (...given: Parameters<Controller['insertDocument']>) =>
      told(() => controller.insertDocument(...given)),
    importStyles: (...given: Parameters<Controller['importStyles']>) => told(() => controller.importStyles(...given)),
    /** A copy of the document as it is, or was at a revision. */
    prepareClone: (revision?: unknown) =>
      prepareDocxClone(controller, revision === undefined ? undefined : Number(revision)),
    // The conditional type drops the controller's first parameter, the query, and keeps the rest,
    // so further options stay typed as findMatches wants them.
    find: (
      query: string,
      ...options: Parameters<Controller['findMatches']> extends [unknown, ...infer Rest] ? Rest : []
    ) => controller.findMatches(query, ...options),
    replaceAll: editor.replaceInBody,
    exportFormats: EXPORT_FORMATS,
    /** As it was opened. */
    getBaselineDocument: () => editor.openedDocument.value,
    /** Fonts that the document asks for, from a resolver or the host's own. */
    resolveFonts: editor.resolveFonts,
    /** What others begin with who join later. */
    exportCollaborationBase: () => controller.collaboration.exportCollaborationState(),
    // The same call as in exportCollaborationBase, under a second name.
    exportCollaborationState: () => controller.collaboration.exportCollaborationState(),
    // Being async, it reports a document that is still loading as a rejected promise, not as a
    // throw at the call. Loading is checked once, before the capture starts.
    async captureCollaborationState<Value>(options?: { readonly signal?: AbortSignal; readonly read?: () => Value }) {
      if (!editor.loading.value) return controller.collaboration.captureCollaborationState(options)
      throw new WordEditorError('Conflict', 'A document is loading; capture its state once it has loaded.')
    },
    setDocumentName: (name: string) => controller.setDocumentName(name),
    saveVersion: (label?: string) => editor.persistence.saveVersion(label),
    refreshVersionHistory: () => editor.persistence.refreshVersions(),
  }
}

/** What hosts do with the view. */
export function viewMembers(editor: DocxEditorController) {
  const closePanel = (id: Parameters<typeof editor.showDock>[0]) => () => {
    // Closes the dock just when this panel is the one shown. If the host closes the content
    // controls while another tab is open, that tab stays.
    if (editor.activeDockTab.value === id) editor.closeDock()
  }
  return {
    showPanel: editor.showDock,
    /** `highlight` lights blocks up for a moment. */
    async scrollToBlock(blockId: string, { highlight }: { readonly highlight?: readonly string[] } = {}) {
      // The highlight is started before the scrolling and isn't waited for; the caller gets the
      // result of the scrolling.
      if (highlight) editor.flashPlace({ blockIds: highlight })
      return editor.revealBlock(blockId)
    },
    /** Where the page finds the picture's bytes. */
    getPictureUrl: (picture: Parameters<typeof editor.pictureUrl.value>[0]) =>
      editor.pictureUrl.value(picture) || undefined,
    setMode(mode: 'edit' | 'readonly') {
      // The readonly prop outranks the request: setMode('edit') on a read-only editor still sets
      // 'readonly'.
      editor.controller.setMode(editor.props.readonly ? 'readonly' : mode)
    },
    setLayout: editor.setLayout,
    toggleReadingMode: editor.toggleReadingMode,
    setPageLayout: editor.setPageLayout,
    // Hosts get the plain value, not the ref, so they have to ask again after a change.
    getPageLayout: () => editor.localPageLayout.value,
    getEffectiveZoom: () => editor.localZoom.value,
    getPageCount: () => editor.pageStatus.value.total,
    openContentControlsPanel: () => editor.showDock('content-controls'),
    closeContentControlsPanel: closePanel('content-controls'),
    inspectContentControl: editor.controlView.inspect,
    contentControlView: editor.controlView,
    selectContentControl: (id: string) => editor.selectContentControl(id),
    openSideBySide: editor.openSideBySide,
    closeSideBySide: editor.closeSideBySide,
    /** Puts the document as it was opened beside itself, or ends the comparison. */
    toggleSideBySide: () =>
      editor.comparedOriginal.value ? editor.closeSideBySide() : editor.openSideBySide({ kind: 'opened' }),
    isComparing: () => editor.comparedOriginal.value !== undefined,
    getCompareDiffs: editor.describeCompareDiffs,
    navigateCompare: editor.navigateCompare,
    selectCompareDiff: editor.selectCompareDiff,
    scrollToLocator: editor.scrollToLocator,
    clearLocatorHighlights: editor.clearLocatorHighlights,
    scrollToCC: editor.scrollToCC,
    scrollToCCById: editor.scrollToCCById,
    scrollToImageId: editor.scrollToImageId,
    revealSelection: editor.revealSelection,
    revealHeaderFooter: editor.revealHeaderFooter,
    navigateZone: editor.navigateZone,
  }
}
