/*
 * Gives connected applications one object of commands on the open presentation, and a new one
 * whenever the session changes. Before a change, `prepare` refuses actions that would take away a
 * text somebody is in or what an open dialog is about; `apply` then adds what makes texts fit and
 * hands everything to the session together. The selection, the clipboard and the typed texts are
 * those of the person at the editor, so unfinished typing is written into the deck before changes.
 * Selected cells and names are followed once a change is done.
 */
import { onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import { aiError, type AiContentTransferStore, type AiResourceOptions, personWritingConflict } from '@/core/ai'
import { type DocumentFrameState, unlessSomebodyTypes } from '@/ui/document'
import type { HistoryTarget } from '@/ui/tools'
import { createPresentationAi, type PresentationAi } from '../ai'
import { loadSlideCapture, type SlideCaptureOptions } from '../render'
import { cellAfter, type EditorAction, fittingTexts, type PptxDeckSelection, type PptxDocument } from '../model'
import { aiSourcesOf, applyEditorActions, findText, type SearchOptions, type TextHit } from '../session'
import type { DeckClipboard } from './commands/clipboard'
import { createDeckTransferAdapter } from './commands/content-transfer'
import type { DeckBinding } from './deck-binding'
import type { DeckSelection } from './deck-selection'
import { type DeckLocator, type LocatorHighlight, showLocator } from './host/locator'
import { createTextMeasurer } from './text/text-measuring'
import { followCells } from './text/followed-cells'
import { followNames } from './text/followed-names'
import type { TextEditing } from './text/text-editing'
import { type DeckTextPlace, type DeckTexts, textAround } from './text/typed-texts'

interface DeckAiOptions {
  readonly deck: DeckBinding
  readonly selection: DeckSelection
  readonly fileName: () => string
  readonly clipboard: DeckClipboard
  readonly resourceOptions: () => AiResourceOptions | undefined
  readonly transferStore: () => AiContentTransferStore | undefined
  /** What is being typed belongs into the deck first. */
  readonly finishTyping: () => void
  readonly text: TextEditing
  readonly typedTexts: DeckTexts
  /** What an open dialog is about. */
  readonly dialogElements: () => readonly string[]
  readonly showReads: DocumentFrameState['showReads']
  readonly history: () => HistoryTarget
}

/** What hosts find on it beside the commands. */
type DeckAi = PresentationAi & {
  getDocument(): PptxDocument
  getSelection(): PptxDeckSelection
  getHistoryState(): { readonly canUndo: boolean; readonly canRedo: boolean }
  undo(): void
  redo(): void
  findText(query: string, options?: SearchOptions): readonly TextHit[]
}

/** What gives texts other words or letters. */
const WRITES: ReadonlySet<EditorAction['type']> = new Set([
  'addTextBox',
  'rewriteSlideText',
  'fillPlaceholder',
  'insertText',
  'deleteText',
  'replaceText',
  'updateTextStyle',
  'updateTextRangeStyle',
  'updateParagraphStyle',
])

/** Whether new rows or columns come right behind a cell. */
function isPutBehind(action: EditorAction, place: DeckTextPlace): boolean {
  if (action.type !== 'insertTableRows' && action.type !== 'insertTableColumns') return false
  const cell = 'elementId' in place && place.elementId === action.elementId ? place.cell : undefined
  // With the caret in row 2, rows that come at index 3 are right behind it, while those at index 2
  // push it down and don't count. New columns are compared with the column of the cell in the same
  // way.
  return cell !== undefined && action.index === (action.type === 'insertTableRows' ? cell.row : cell.column) + 1
}

/** The commands by which connected applications work on the open presentation. */
export function useDeckAi(options: DeckAiOptions): Readonly<ShallowRef<DeckAi | undefined>> {
  const { deck, selection, clipboard, fileName, finishTyping } = options
  const ai = shallowRef<DeckAi>()
  const measure = createTextMeasurer(() => deck.parts.value)
  // Runs synchronously, and `useDeckBinding` sets the session last when it binds one, so parts and
  // document already belong to the new session here. It doesn't run at once: call `useDeckAi`
  // before a presentation is open.
  watch(
    deck.session,
    (session) => {
      ai.value?.close()
      // A presentation that can only be read from its file has no session either, and so no
      // commands.
      if (!session) return void (ai.value = undefined)
      const resourceOptions = options.resourceOptions()
      const store = options.transferStore()
      const capture = async (slideId: string, captured: SlideCaptureOptions) => {
        const { captureSlide } = await loadSlideCapture()
        // The document is read only after the loading, so the picture shows the deck as it is by
        // then, not as it was when somebody asked.
        return captureSlide(session.peekDocument(), slideId, deck.parts.value!, captured)
      }
      const drawSelection = async () => {
        const options = { scale: 2, elementIds: selection.elementIds.value }
        return (await capture(selection.slide.value!.id, options)).blob
      }
      const sources = aiSourcesOf(session)
      const assertDialogStays = (actions: readonly EditorAction[]) => {
        const ids = options.dialogElements()
        if (ids.length === 0) return
        const { slides } = session.planActionsOnDocument(session.peekDocument(), actions).document
        // Elements of all slides count, so one that merely moves to another slide is still there
        // for its dialog.
        const left = new Set(slides.flatMap(({ elements }) => elements.map(({ id }) => id)))
        if (ids.some((id) => !left.has(id))) throw personWritingConflict(aiError, { isOpen: true })
      }
      const assertTypingStays = (actions: readonly EditorAction[]) => {
        // What the place would hold after the actions, from a plan and not from a change. A cell
        // with new ones right behind it reports an empty text, though its own words would stay.
        const textAfter = (place: DeckTextPlace) =>
          // Who fills a table would go on in the new cells.
          actions.some((action) => isPutBehind(action, place))
            ? ''
            : textAround(session.planActionsOnDocument(session.peekDocument(), actions).document, place)
        // `isOpen` tells the two refusals apart: false while somebody is typing, true when their
        // text is merely open.
        if (!options.typedTexts.isTakenAway(textAfter)) return
        // However long they pause, a text with their caret stays.
        throw personWritingConflict(aiError, { isOpen: !options.typedTexts.isTyping })
      }
      const withFittedTexts = (actions: readonly EditorAction[]) => {
        // Planning costs a pass over the document, so actions that write no text go through as
        // they are.
        if (!actions.some(({ type }) => WRITES.has(type))) return actions
        const before = session.peekDocument()
        const { document } = session.planActionsOnDocument(before, actions)
        // Texts are measured in the planned document, since only there do they have their new
        // words. One that can't be measured counts as fitting.
        const fits = fittingTexts(
          before,
          document,
          (slide, text) => measure(document, slide, text)?.overflowsY === true,
        )
        return [...actions, ...fits]
      }
      const api = createPresentationAi(
        {
          getDocument: () => session.peekDocument(),
          getRevision: () => session.getRevision(),
          // Both checks throw before `finishTyping`, so refused actions leave what is being typed
          // untouched.
          prepare(actions) {
            assertTypingStays(actions)
            assertDialogStays(actions)
            finishTyping()
          },
          apply(given, facts) {
            // Fitted before the session gets anything, so that the given actions and their fits go
            // to it in a single call.
            const actions = withFittedTexts(given)
            applyEditorActions(session, actions, {
              ...facts,
              origin: 'ai',
              isBesideTyping: options.typedTexts.isTyping,
            })
            // Matches `insertTableRows`, for example, but not `insertText`. It comes after the
            // change, because the selected cells must be looked up in a table that already has its
            // new shape.
            if (actions.some(({ type }) => /^(?:insert|delete)Table/.test(type))) {
              followCells((table, cell) => cellAfter(actions, table, cell), options)
            }
          },
          ...sources,
          // Stands behind the spread of `sources` to take the place of their own `changeFile`,
          // which it calls. The names are noted after the typing is written and before the file
          // changes, then compared with the document that results.
          changeFile(mutation, facts) {
            finishTyping()
            const follow = followNames(session.peekDocument(), options)
            sources.changeFile(mutation, facts)
            follow(session.peekDocument())
          },
        },
        {
          isReadOnly: () => !deck.isEditable.value,
          getDocumentName: fileName,
          getSelection: () => selection.record.value,
          takeInTyping: finishTyping,
          measure,
          select: unlessSomebodyTypes(({ slideId, elementIds }) => {
            finishTyping()
            // The slide has to come first: selecting one gives up the chosen elements, and
            // `select` looks for its ids on the current slide only.
            selection.selectSlide(slideId)
            selection.select(elementIds)
          }),
          capture,
          ...(resourceOptions && { resourceOptions }),
          ...(store && {
            transfer: {
              store,
              adapter: createDeckTransferAdapter(deck, selection, clipboard, options.text, drawSelection),
            },
          }),
        },
      )
      const shown = options.showReads(api, (place: DeckLocator, highlights?: readonly LocatorHighlight[]) => {
        showLocator(deck.document.value, selection, place, highlights)
      })
      const history = options.history()
      // `Object.assign` adds these to the same object and returns it, so the `close` called for
      // the next session is still that of the commands.
      ai.value = Object.assign(shown, {
        getDocument: () => session.peekDocument(),
        getSelection: () => selection.record.value,
        getHistoryState: () => ({ canUndo: history.canUndo(), canRedo: history.canRedo() }),
        // Goes through the history of the editor and not straight to the session; `void` keeps its
        // result from callers.
        undo: () => void history.undo(),
        redo: () => void history.redo(),
        findText: (query: string, search?: SearchOptions) => findText(session.peekDocument(), query, search),
      })
    },
    { flush: 'sync' },
  )
  // The watcher closes commands only when the session changes, so the last ones are closed here.
  onScopeDispose(() => ai.value?.close())
  return ai
}
