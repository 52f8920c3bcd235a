import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { withHandsHeld } from '@/ui/base'
import { handleUndoRedoShortcut } from '@/ui/tools'
import {
  createParagraph,
  type DocxCommand,
  findInlineNode,
  inLine,
  inlineOffsetOf,
  isBesideText,
  mapInlineNodes,
  type PictureNode,
  resolveWriteCapabilities,
  type SelectionFormat,
  type TextFormat,
  type WordDocument,
  type WordPosition,
  type WordSelection,
  withTextChange,
  withTypingChange,
} from '@/word/model'
import { withPicturesWithin } from '@/word/canvas'
import { WordEditorController, type WordEditorSnapshot } from '@/word/session'

/** A piece of a document, such as a header or a note, while it is edited as a document of its own. */
export interface RegionSession {
  readonly controller: Readonly<ShallowRef<WordEditorController | undefined>>
  readonly snapshot: Readonly<ShallowRef<WordEditorSnapshot | undefined>>
  readonly isReady: Readonly<ShallowRef<boolean>>
  /** What is typed next gets it. */
  readonly typingFormat: ShallowRef<TextFormat>
  /** Begins anew with other content. `author` makes its tracked changes. */
  begin(document: WordDocument, author?: RegionAuthor): Promise<void>
  write(commands: readonly DocxCommand[]): void
  select(selection: WordSelection | null): void
  selectObject(nodeId: string, blockId: string): void
  /** Puts pictures into the line, no wider than the text. */
  insertPictures(files: readonly File[], at: WordPosition | undefined): Promise<void>
  format(): SelectionFormat
  /** Undoing and formats by keys belong to the piece, not to the document around it. */
  onKeydown(event: KeyboardEvent): void
}

export interface RegionAuthor {
  readonly id: string
  readonly name: string
}

export interface RegionListeners {
  isReadonly(): boolean
  /** Text boxes and notes have no room beside their text: what is pasted stands in its lines. */
  readonly holdsOnlyLines?: boolean
  changed(document: WordDocument): void
  selected?(): void
  failed(error: unknown): void
}

/**
 * Notes, comments and sections belong to the document's own text: what comes from there leaves them behind. Pictures hold
 * their bytes themselves, because only the text goes back to the document around it.
 */
function forRegion(command: DocxCommand, holdsOnlyLines: boolean): DocxCommand {
  if (command.type !== 'fragment.insert') return command
  const { mediaAssets, fragment: given, ...place } = command
  const fragment = withPicturesWithin(given, mediaAssets)
  const own = fragment.blocks.filter(({ type }) => type !== 'sectionBreak')
  const blocks = holdsOnlyLines ? mapInlineNodes(own, (node) => (isBesideText(node) ? inLine(node) : node)) : own
  return { ...place, fragment: { ...fragment, blocks, footnotes: [], endnotes: [], comments: [] } }
}

export function useRegionSession(listeners: RegionListeners): RegionSession {
  const { isReadonly, changed, selected, failed, holdsOnlyLines = false } = listeners
  const controller = shallowRef<WordEditorController>()
  const snapshot = shallowRef<WordEditorSnapshot>()
  const isReady = shallowRef(false)
  const typingFormat = shallowRef<TextFormat>({})
  let isDisposed = false

  async function begin(document: WordDocument, author?: RegionAuthor) {
    controller.value?.dispose()
    isReady.value = false
    const mode = isReadonly() ? 'readonly' : 'edit'
    const own = new WordEditorController({ document, documentName: 'region', mode })
    // What is made here has a name that nothing in the document around it has.
    own.collaboration.setSiteId(crypto.randomUUID().slice(0, 8))
    if (author) own.setDefaultActor(author)
    controller.value = own
    snapshot.value = own.getSnapshot()
    let { revision } = snapshot.value
    own.subscribeView(({ snapshot: next }) => {
      if (controller.value !== own) return
      snapshot.value = next
      if (next.revision !== revision) {
        revision = next.revision
        changed(next.document)
      }
      selected?.()
    })
    try {
      await own.ready()
      if (isDisposed || controller.value !== own) return
      isReady.value = true
      snapshot.value = own.getSnapshot()
      selected?.()
    } catch (error) {
      if (!isDisposed && controller.value === own) failed(error)
    }
  }

  function write(commands: readonly DocxCommand[]) {
    if (!controller.value || !isReady.value || isReadonly()) return
    try {
      controller.value.dispatchSemanticIntents(
        commands.map((command) => resolveWriteCapabilities(forRegion(command, holdsOnlyLines))),
      )
    } catch (error) {
      failed(error)
    }
  }
  function select(selection: WordSelection | null) {
    if (!selection) return
    typingFormat.value = {}
    write([{ type: 'selection.set', selection }])
  }

  async function insertPictures(files: readonly File[], at: WordPosition | undefined) {
    const own = controller.value
    let place = at ?? snapshot.value?.selection?.focus
    try {
      for (const file of files) {
        const asset = await own?.registerMediaAsset(file)
        if (!asset || !place || controller.value !== own) return
        const { id, intrinsicWidthPx: width = 160, intrinsicHeightPx: height = 100 } = asset
        const { pageSize } = snapshot.value!.document.sections[0]!
        const scale = Math.min(1, (pageSize?.width ?? width) / width)
        const size = { widthPx: width * scale, heightPx: height * scale }
        const picture: PictureNode = { id, type: 'inlinePicture', assetId: id, altText: '', wrap: 'inline', ...size }
        const blocks = [{ ...createParagraph(`${id}-line`), children: [picture] }]
        const { previewData: data = asset.data, previewMimeType: mimeType = asset.mimeType } = asset
        const fragment = { version: 1, blocks, isPart: true } as const
        write([{ type: 'fragment.insert', at: place, fragment, mediaAssets: [{ id, mimeType, data }] }])
        place = snapshot.value?.selection?.focus
      }
    } catch (error) {
      failed(error)
    }
  }

  const formatHere = () => controller.value?.getSelectionFormat() ?? {}
  const format = () => withTextChange(formatHere(), typingFormat.value) as SelectionFormat

  onScopeDispose(() => {
    isDisposed = true
    controller.value?.dispose()
  })
  return {
    controller,
    snapshot,
    isReady,
    typingFormat,
    begin,
    write,
    select,
    // The caret follows each picture, and would go on before what was typed while it was read.
    insertPictures: (files, at) => withHandsHeld(() => insertPictures(files, at)),
    selectObject(nodeId, blockId) {
      const found = snapshot.value && findInlineNode(snapshot.value.document, nodeId)
      const offset = found ? (inlineOffsetOf(found.paragraph.children, nodeId) ?? 0) : 0
      const anchor = { blockId: found?.paragraph.id ?? blockId, offset }
      select({ kind: 'object', anchor, focus: { ...anchor, offset: offset + 1 }, objectIds: [nodeId] })
    },
    onKeydown(event) {
      const history = {
        canUndo: () => snapshot.value?.history.canUndo === true,
        canRedo: () => snapshot.value?.history.canRedo === true,
        undo: () => write([{ type: 'history.undo' }]),
        redo: () => write([{ type: 'history.redo' }]),
      }
      const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey
      const letter = event.key.toLowerCase()
      if (isCommand && 'biu'.includes(letter) && !event.defaultPrevented) {
        const { bold, italic, underline } = format()
        const toggled =
          letter === 'b'
            ? { bold: !bold }
            : letter === 'i'
              ? { italic: !italic }
              : { underline: underline === 'single' ? 'none' : 'single' }
        typingFormat.value = withTypingChange(typingFormat.value, toggled, formatHere())
        event.preventDefault()
        selected?.()
      } else handleUndoRedoShortcut(event, history, isReadonly())
      if (event.defaultPrevented) event.stopPropagation()
    },
    format,
  }
}
