import {
  computed,
  type ComputedRef,
  inject,
  type InjectionKey,
  nextTick,
  onMounted,
  provide,
  ref,
  type Ref,
  shallowRef,
  type ShallowRef,
  type Slots,
  useSlots,
  watch,
} from 'vue'
import { canOpenBeside, type FileDeliveryIntent, requestFileDelivery } from '@/core/host'
import { fetchSavedPackageCheck } from '@/core/kernels'
import { type EditorI18nHolder, failureText, noteSaveFailure, type TextIn, until, useEditorI18n } from '@/ui/base'
import type { UnsentComment } from '@/ui/canvas'
import { type DialogTheme, type SegmentedControlItem, useEditorDialogs } from '@/ui/controls'
import { claimKeys, type QuickAccessItem, type StatusBarItem } from '@/ui/shell'
import {
  type EditorCommandContext,
  type EditorCommandRegistry,
  type EditorFindSource,
  handleCommandPaletteShortcut,
  type HistoryTarget,
  useFindReplace,
  useHistoryMenu,
} from '@/ui/tools'
import { type ApplicationReads, useApplicationReads } from './application-reads'
import { type DocumentFiles, isExportFailure } from './document-files'
import { type ExportOptions, MOMENT } from './running-export'
import type { DocumentEmit, DocumentProps } from './document-props'
import type { HostSettings } from './host-settings'
import { type KeptDocument, type KeptDocumentPorts, useKeptDocument } from './kept-document'
import { asError, noteShown, type OpenDocument, type OpenOptions } from './open-document'
import { documentTexts } from './texts'

/** How large a document is shown, in percent. */
export interface DocumentZoom {
  readonly value: () => number
  set(percent: number): void
  readonly range?: { readonly min: number; readonly max: number }
  /** Makes as much of it visible as fits the window. */
  fit?(): void
  /** Whether it follows the window. */
  readonly isFitted?: () => boolean
}

/** What one editor's document is like, for the frame around it. */
export interface DocumentFramePorts {
  readonly props: Readonly<DocumentProps>
  readonly emit: DocumentEmit
  readonly i18n: EditorI18nHolder
  /** Also the first part of the keys of its texts. */
  readonly format: TextIn<'document.app'>
  readonly theme?: DialogTheme
  readonly document: { readonly open: KeptDocumentPorts['open'] } & Pick<
    OpenDocument<never>,
    'isOpen' | 'cameUnsaved' | 'loading' | 'opening' | 'openError' | 'message' | 'isEditable' | 'retryOpen'
  >
  /** Parts of the file that were damaged, of which only what can be read is shown. */
  readonly mendedParts: () => readonly string[] | undefined
  /** Rises with every change. */
  readonly revision: () => number
  readonly history: HistoryTarget
  readonly files: Pick<
    DocumentFiles<string, ExportOptions>,
    | 'isDirty'
    | 'isExporting'
    | 'isSaving'
    | 'exportedPages'
    | 'cancelExport'
    | 'markSaved'
    | 'exportFile'
    | 'saveAfter'
    | 'baseName'
  > & { deliverFromUi(format: never, intent: FileDeliveryIntent): Promise<void> }
  /** Somebody wants a new document; the host hears of it unless the editor has more to do. */
  readonly requestNew?: () => unknown
  readonly zoom: DocumentZoom
  /** Ways of looking at the document, to choose from in the status bar. */
  readonly views?: {
    readonly items: () => readonly SegmentedControlItem[]
    readonly value: () => string
    select(id: string): void
  }
  /** The name of a document that has none, with its ending. */
  readonly nameless: string
  /** What is kept while somebody works, where that isn't just the file. */
  readonly snapshots?: Pick<KeptDocumentPorts, 'isDirty' | 'exportSnapshot'>
  readonly findSource: () => EditorFindSource | undefined
  /** The panel of earlier versions. */
  readonly versions: {
    isOpen(): boolean
    toggle(): void
    /** What the editor can do with a newer version that saving has met. */
    readonly compareNewer?: () => Promise<void>
    readonly mergeNewer?: () => Promise<void>
  }
  /** What the host says of saving in place of the editor; null says nothing. */
  readonly saveStatus?: () => SaveStatus | null | undefined
  /** Buttons for the title bar that only this format has. */
  readonly tools?: () => readonly (QuickAccessItem & { run(): void })[]
  /** What hosts' commands are told of it beside the document. */
  readonly selection?: () => unknown
  readonly focusDocument: () => void
  /** People write in it as soon as it is open, on phones as well, which may have a keyboard of keys. */
  readonly isWrittenAtOnce?: boolean
}

/** Large photos take a while: says that they are being read until that is done, for which saving waits. */
export type ReadingPictures = <T>(reading: Promise<T>) => Promise<T>

/** Notices of what is lost, and of what still goes on, stay. */
export type NoticeTone = 'info' | 'success' | 'warning' | 'danger'

export interface SaveStatus {
  readonly label: string
  readonly tone?: StatusBarItem['tone']
}

/** What all editors have around their document. `DocumentFrame` draws it. */
export interface DocumentFrameState extends DocumentFramePorts, ApplicationReads {
  readonly kept: KeptDocument
  /** A document was opened; `tell` tells the host what it is. */
  loaded(tell: () => void): void
  /** It was changed. */
  changed(tell: () => void): void
  /** It was saved to a file; to this one, where the host may want it. */
  saved(file?: Blob): void
  /** The service by which people share it has all that it holds. */
  stored(): void
  readonly isPhone: ComputedRef<boolean>
  /** Gives what people have written in comments and not sent. */
  readonly unsentComments: ShallowRef<() => readonly UnsentComment[]>
  /** Whether the document is saved, in words. */
  readonly saving: ComputedRef<SaveStatus | undefined>
  /** A short notice for the person; empty when there is nothing to say. */
  readonly notice: Ref<string>
  readonly noticeTone: Readonly<Ref<NoticeTone>>
  /** Shows a notice; as a warning unless told otherwise. */
  tell(text: string, tone?: NoticeTone): void
  /** Shows what came of copying or pasting. Without a text, what it said last goes: the next has begun. */
  tellOfClipboard(text?: string): void
  readonly readingPictures: ReadingPictures
  readonly history: HistoryTarget
  readonly historyMenu: ReturnType<typeof useHistoryMenu>
  readonly finder: ReturnType<typeof useFindReplace>
  readonly isPaletteOpen: Ref<boolean>
  /** What the list of commands finds besides those that it shows. */
  readonly unlisted: ShallowRef<(() => EditorCommandRegistry) | undefined>
  readonly paletteContext: ComputedRef<EditorCommandContext>
  readonly titleItems: ComputedRef<readonly QuickAccessItem[]>
  chooseTitleItem(item: Pick<QuickAccessItem, 'id'>): void
  requestNew(): void
  /** Gives the document to the workspace, or to the browser's downloads; in its own format unless another is given. */
  deliver(intent: FileDeliveryIntent, format?: string): Promise<void>
  /** What the host puts into the editor. `HostSlot` shows it. */
  readonly hostSlots: Readonly<Slots>
  /** What the host calls. */
  readonly exposed: Readonly<ShallowRef<object>>
  /** Tells the host what it can call, as soon as the editor is there. */
  publish(exposed: object): void
  /**
   * A chosen or dropped file becomes a document of its own. Where no workspace shows others, it takes this one's place
   * once unsaved changes may go.
   */
  openBeside(file: File): Promise<void>
  /** Tells person and host. */
  fail(error: unknown): void
  /** The same of a document that couldn't be written to a file; hosts may have heard of it by then. */
  failToSave(error: Error, hasHostHeard?: boolean): void
  /** Whoever follows the document hears that something changed. */
  notifyHost(): void
  subscribe(listener: () => void): () => void
  /** Answers whether the key was meant for the frame. */
  takesKey(event: KeyboardEvent): boolean
}

const frameKey: InjectionKey<DocumentFrameState> = Symbol('DocumentFrame')

/** The frame of the editor in which a component stands. */
export function useFrame(): DocumentFrameState {
  const frame = inject(frameKey, undefined)
  if (!frame) throw new Error('This component must be rendered inside an editor')
  return frame
}

const PICTURE = /\.(?:png|jpe?g|gif|bmp|dib|tiff?|emf|wmf|emz|wmz|svg|webp|ico)$/i

/** To be called by an editor's root component. */
export function useDocumentFrame(ports: DocumentFramePorts): DocumentFrameState {
  const { props, emit, i18n, document, format } = ports
  const own = useEditorI18n(documentTexts)
  const t = (key: TextIn<'document'>) => own.value.t(`document.${key}`)
  const dialogs = useEditorDialogs(() => ({ theme: ports.theme }))
  const shown = ref<{ readonly text: string; readonly tone: NoticeTone }>({ text: '', tone: 'warning' })
  const tell = (text: string, tone: NoticeTone = 'warning') => void (shown.value = { text, tone })
  const notice = computed({ get: () => shown.value.text, set: (text) => tell(text) })
  let ofClipboard = ''
  const tellOfClipboard = (text = '') => {
    if (text || (ofClipboard && notice.value === ofClipboard)) notice.value = text
    ofClipboard = text
  }
  const readingPictures: ReadingPictures = async (reading) => {
    const text = t('readingPictures')
    const timer = setTimeout(() => tell(text, 'info'), MOMENT)
    ports.files.saveAfter(reading)
    try {
      return await reading
    } finally {
      clearTimeout(timer)
      if (notice.value === text) notice.value = ''
    }
  }
  const isPaletteOpen = ref(false)
  const listeners = new Set<() => void>()
  const notifyHost = () => {
    for (const listener of listeners) listener()
  }
  const fail = (error: unknown) => {
    notice.value = failureText(i18n.value, error, format)
    const failure = asError(error)
    noteShown(failure)
    emit('error', failure)
  }
  watch(document.loading, (isLoading) => {
    notifyHost()
    const damaged = isLoading ? [] : (ports.mendedParts() ?? [])
    if (damaged.length === 0) return
    notice.value = damaged.every((part) => PICTURE.test(part))
      ? i18n.value.tc('failure.damagedPictures', damaged.length)
      : i18n.value.t('failure.damagedParts')
  })
  watch(document.message, (message) => message && (notice.value = message))
  // The same may have to be said again.
  watch(notice, (text) => text || (document.message.value = ''))

  const { files } = ports
  /** What was said of a file that couldn't be written: a later one that could be leaves nothing of it. */
  let saveFailure = ''
  const forgetSaveFailure = () => {
    if (saveFailure && notice.value === saveFailure) notice.value = ''
    saveFailure = ''
  }
  watch(files.isDirty, (isDirty) => isDirty || forgetSaveFailure())
  watch(files.isSaving, (isSaving) => {
    const text = t('saving')
    if (isSaving) tell(text, 'info')
    else if (notice.value === text) notice.value = ''
  })
  const kept = useKeptDocument({
    props,
    emit,
    format,
    nameless: ports.nameless,
    revision: ports.revision,
    isDirty: () => files.isDirty.value,
    exportSnapshot: ({ signal } = {}) => files.exportFile(format, signal ? { signal } : {}),
    ...ports.snapshots,
    open: document.open,
  })
  watch(document.loading, (isLoading) => isLoading && kept.opening(), { immediate: true, flush: 'sync' })
  // A file that can't be read any more takes nothing along that was kept of it.
  watch(document.openError, (error) => error && kept.opened(), { flush: 'sync' })

  const isReadOnly = () => !document.isEditable.value
  const exposed = shallowRef<object>({})
  const unsentComments = shallowRef((): readonly UnsentComment[] => [])
  const losesWork = () => files.isDirty.value || unsentComments.value().length > 0
  let isDeliveryWaiting = false
  const frame: DocumentFrameState = {
    ...ports,
    kept,
    loaded(tell) {
      const isUnsaved = document.cameUnsaved()
      // What was mended differs from its file, which can be saved at once.
      files.markSaved(!isUnsaved && !ports.mendedParts()?.length)
      kept.opened(isUnsaved)
      tell()
      notifyHost()
      void nextTick(() => {
        const { activeElement, body } = window.document
        // Who opens a document at a desk types at once, unless something else has the keyboard by now.
        const isWriting = props.ribbonMode !== 'mobile' || ports.isWrittenAtOnce === true
        if (!isWriting) return
        if (!activeElement || activeElement === body) ports.focusDocument()
        else claimKeys()
      })
    },
    changed(tell) {
      kept.changed()
      tell()
      notifyHost()
    },
    saved(file) {
      forgetSaveFailure()
      kept.saved()
      emit('saved', file)
      notifyHost()
    },
    stored() {
      files.markSaved()
      kept.saved()
      notifyHost()
    },
    unsentComments,
    isPhone: computed(() => props.ribbonMode === 'mobile'),
    saving: computed((): SaveStatus | undefined => {
      const given = ports.saveStatus?.()
      if (given !== undefined) return given ?? undefined
      if (document.loading.value) return { label: t('state.loading') }
      if (isReadOnly()) return { label: t('state.readonly') }
      return files.isDirty.value
        ? { label: t('state.unsaved'), tone: 'warning' }
        : { label: t('state.saved'), tone: 'success' }
    }),
    notice,
    noticeTone: computed(() => shown.value.tone),
    tell,
    tellOfClipboard,
    readingPictures,
    historyMenu: useHistoryMenu(shallowRef(ports.history), { readonly: isReadOnly, revision: ports.revision }),
    finder: useFindReplace(computed(ports.findSource), { readonly: isReadOnly }),
    isPaletteOpen,
    unlisted: shallowRef(),
    paletteContext: computed(() => ({
      format,
      documentId: props.documentId?.trim() || props.fileName || '',
      revision: ports.revision(),
      readonly: isReadOnly(),
      ...(ports.selection && { selection: ports.selection() }),
    })),
    titleItems: computed(() => [
      ...(ports.tools?.() ?? []),
      ...(props.versionAdapter
        ? [{ id: 'versions', icon: 'history', label: t('versions'), active: ports.versions.isOpen() } as const]
        : []),
      ...(props.commands ? [{ id: 'commands', icon: 'keyboard', label: t('commands') } as const] : []),
    ]),
    chooseTitleItem({ id }) {
      if (id === 'commands') isPaletteOpen.value = true
      else if (id === 'versions') ports.versions.toggle()
      else
        ports
          .tools?.()
          .find((tool) => tool.id === id)
          ?.run()
    },
    ...useApplicationReads(
      props,
      () => kept.workspace.recoveryRecord.value !== undefined,
      () => unsentComments.value().flatMap(({ draft }) => draft?.itemId ?? []),
    ),
    requestNew: () => void (ports.requestNew ? ports.requestNew() : emit('newFile', ports.nameless)),
    async deliver(intent, wanted = format) {
      if (document.loading.value) {
        if (isDeliveryWaiting) return
        isDeliveryWaiting = true
        await until(() => !document.loading.value)
        isDeliveryWaiting = false
      }
      // A file that couldn't be opened says so already.
      if (document.isOpen()) await files.deliverFromUi(wanted as never, intent)
    },
    hostSlots: useSlots(),
    exposed,
    publish(members) {
      exposed.value = members
      onMounted(() => {
        emit('ready', members)
        void fetchSavedPackageCheck()
      })
    },
    async openBeside(file) {
      try {
        if (canOpenBeside()) await requestFileDelivery({ blob: file, fileName: file.name, intent: 'open' })
        else if (!losesWork() || (await dialogs.discardChanges())) {
          await (exposed.value as { open(source: File): Promise<void> }).open(file)
        }
      } catch (error) {
        fail(error)
      }
    },
    fail,
    failToSave(error, hasHostHeard = false) {
      const isExport = isExportFailure(error)
      if (!isExport) noteSaveFailure(error)
      const text = failureText(i18n.value, error, format)
      const what = t('notExported')
      notice.value = !isExport ? text : text === i18n.value.t('failure.inner') ? what : `${what} ${text}`
      saveFailure = notice.value
      noteShown(error)
      if (!hasHostHeard) emit('error', error)
    },
    notifyHost,
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    takesKey: (event) =>
      props.commands === true && handleCommandPaletteShortcut(event, () => (isPaletteOpen.value = true)),
  }
  provide(frameKey, frame)
  return frame
}

/** What every editor offers its host; a format adds its own members. */
export function exposeDocument<Source, Options extends ExportOptions, Opening extends OpenOptions>(
  frame: DocumentFrameState,
  {
    document,
    files,
    settings,
    ...rest
  }: {
    readonly document: Pick<OpenDocument<Source, Opening>, 'open' | 'reload' | 'destroy'>
    readonly files: Pick<DocumentFiles<string, Options>, 'exportFile' | 'saveFile' | 'deliver'>
    readonly settings: HostSettings
    readonly print: () => unknown
  },
) {
  const { files: state, history, kept } = frame
  /** A file brings its name along. */
  async function open(source: Source | undefined, options?: Opening) {
    await document.open(source, options)
    const { loading, openError } = frame.document
    if (source instanceof File && !loading.value && !openError.value) settings.setFileName(source.name)
  }
  return {
    ready: () => frame.document.isOpen() && !frame.document.loading.value,
    getLoadError: () => frame.document.openError.value,
    getRevision: frame.revision,
    isDirty: () => state.isDirty.value,
    unsentComments: () => frame.unsentComments.value(),
    writtenComments: frame.kept.writtenComments,
    restoreComments: frame.kept.restoreComments,
    subscribe: frame.subscribe,
    open,
    openFile: open,
    /** The document as it is in its file; what was changed since is lost. */
    reload: document.reload,
    async newFile() {
      await document.open(undefined)
      settings.setFileName(frame.nameless)
    },
    /** Tries a document again that couldn't be opened. */
    retryOpen: () => frame.document.retryOpen(),
    destroy: document.destroy,
    exportFile: files.exportFile,
    saveFile: files.saveFile,
    /** Gives a copy to the workspace, or to the browser's downloads. */
    downloadFile: (format: string, fileName?: string) => files.deliver(format, 'export', fileName),
    ...settings,
    ...rest,
    undo: () => history.undo(),
    redo: () => history.redo(),
    getZoom: () => frame.zoom.value(),
    setZoom: (percent: number) => frame.zoom.set(percent),
    openVersionHistory: () => frame.versions.isOpen() || frame.versions.toggle(),
    /** The document is closed on purpose, with its changes saved or given up. */
    forgetUnsavedWork: () => kept.workspace.confirmSaved(),
  }
}
