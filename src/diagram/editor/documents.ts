/*
 * Opens a diagram without its component and returns the operations of working on it by hand, from
 * typing and selecting to cutting, pasting, undoing and saving. `open` sets up the binding,
 * selection, texts and clipboard in one effect scope, loads the bytes and only then returns
 * closures over them. These read the current pages at each call, and several compare the drawing's
 * revision before and after to tell whether something really changed. `anyAction` rolls the dice
 * for a single edit. `close` stops the scope, so it has to come last.
 */
import { computed, effectScope } from 'vue'
import {
  describer,
  type Dice,
  type Hands,
  inAnyOrder,
  keptByHands,
  type Piece,
  type TextPlace,
} from '../../../tools/documents/hands'
import { onlyTransfer } from '../../../tools/documents/transfer'
import type { VsdxAction, VsdxElement, VsdxPage } from '../model'
import { useDrawingBinding } from './drawing-binding'
import { useDrawingSelection } from './drawing-selection'
import type { DiagramEditor } from './editor-context'
import { textOf } from './element-text'
import { useNewElements } from './new-elements'
import { createViewOptions } from './stage/view-options'
import { useDrawingClipboard } from './transfer/clipboard'
import { type TypingPlace, useDrawingTexts } from './typed-texts'

/** Names of the session and of the file, and where something lies: what is pasted lands beside its old place. */
const OWN = new Set(
  (
    'id sourceShapeId relationshipId groupId zIndex x y x1 y1 x2 y2 points routePoints path start end ' +
    'fromShapeId toShapeId fromConnectionSite toConnectionSite fromConnectionPosition toConnectionPosition ' +
    'fromConnectionPointIndex toConnectionPointIndex masterId textBox'
  ).split(' '),
)

const nothing = () => undefined

async function open(bytes: Uint8Array<ArrayBuffer>): Promise<Hands | undefined> {
  // No component owns the reactive effects made here, so this scope collects them for `close` to
  // stop together.
  const scope = effectScope()
  let failure: Error | undefined
  const editor = scope.run(() => {
    const drawing = useDrawingBinding({
      isReadOnly: () => false,
      kernelModuleUrl: nothing,
      collaborationState: nothing,
      actorId: nothing,
      describeFailure: (error) => (error as Error).message,
      beforeChange: nothing,
      onLoaded: nothing,
      onChange: nothing,
      // An error arrives through this callback, so it is kept until loading has ended and is
      // thrown there.
      onError: (error) => void (failure = error),
      onProgress: nothing,
    })
    const selection = useDrawingSelection(drawing, nothing)
    const texts = useDrawingTexts(drawing, nothing)
    const { session, pages, run } = drawing
    const parts = {
      session,
      pages,
      run,
      selection,
      page: selection.page,
      isReadOnly: computed(() => false),
      view: createViewOptions(),
    }
    // The cast silences the compiler about the remaining fields of the editor, so one that the
    // clipboard comes to need has to be added to `parts` by hand.
    const clipboard = useDrawingClipboard(
      { ...parts, ...useNewElements(drawing, selection) } as unknown as DiagramEditor,
      (notice) => {
        // A notice of the clipboard becomes an error here, so it ends the step instead of passing
        // unseen.
        if (notice) throw new Error(notice)
      },
    )
    return { drawing, selection, texts, clipboard }
  })!
  const { drawing, selection, texts, clipboard } = editor
  await drawing.open(new Blob([bytes]))
  if (failure) throw failure
  const pages = () => drawing.pages.value
  const transfer = onlyTransfer()

  const { describe, join } = describer({
    own: OWN,
    // Elements carry a `kind`, so this picks out the records inside them that have a text but no
    // kind.
    isPiece: ({ text, kind }) => text !== undefined && kind === undefined,
    // Connectors run anew between what they hold on to, and files fit boxes and titles to their texts.
    simplified: ({ pageField: _page, dataField: _data, ...given }) => {
      // Runs say the text again, and a field that is typed into is words like others.
      const record = given.textRuns ? { ...given, text: given.text && 'in runs' } : given
      // Words with neither fill nor stroke nor children count as a title, and its width and height
      // are then set to 0 as for a connector.
      const isTitle = record.text && record.fill === 'none' && record.stroke === 'none' && !record.children
      const sizeless = { ...record, width: 0, height: 0 }
      return record.kind === 'connector' ? sizeless : { ...(isTitle ? sizeless : record), textMargins: undefined }
    },
  })
  // Keyed by the page object, so unchanged pages are described once. This relies on an edit
  // putting a new object in a page's place: one changed in place would keep its old description.
  const known = new WeakMap<VsdxPage, unknown>()
  const contentOf = (page: VsdxPage) => {
    let content = known.get(page)
    if (!content) {
      const { elements, ...rest } = page
      const shown = inAnyOrder(elements.map(describe))
      known.set(page, (content = { ...(describe(rest) as object), elements: shown }))
    }
    return content
  }

  // Makes one text, of an element or of a group's member, available for typing. Each change goes
  // through `write` as a whole new text.
  const place = (at: TypingPlace, kind: string, name: string): TextPlace => {
    // A text whose element has gone reads as empty.
    const text = () => texts.current(at) ?? ''
    // Tells whether the drawing changed: a write that is accepted but leaves the revision alone
    // counts as false.
    const write = (next: string) => {
      const before = drawing.revision.value
      return texts.write(at, next) && drawing.revision.value !== before
    }
    return {
      kind,
      name,
      part: /^visio\/(?:pages\/page\d+\.xml|_rels\/.*|windows\.xml)$/,
      text,
      type: (offset, letter) => write(text().slice(0, offset) + letter + text().slice(offset)),
      // Takes out the letter before the offset: 2 in 'abc' leaves 'ac'. The offset must be at
      // least 1, since 0 would make the first slice count from the end.
      takeOut: (offset) => write(text().slice(0, offset - 1) + text().slice(offset)),
      rewrite: write,
    }
  }
  // Flattens a group at any depth, with each parent ahead of its own children: a group holding b,
  // which holds c, gives b, c.
  const membersOf = (element: VsdxElement): readonly VsdxElement[] =>
    element.kind === 'image' ? [] : (element.children ?? []).flatMap((child) => [child, ...membersOf(child)])

  // Reduces an element to kind, text, box and the texts of its members. Connectors go without a
  // box, because their course is worked out anew.
  const outline = (element: VsdxElement): unknown => [
    element.kind,
    textOf(element),
    ...(element.kind === 'connector' ? [] : [element.x, element.y, element.width, element.height]),
    membersOf(element).map(textOf),
  ]

  return {
    saved: () => pages().map(({ name, elements }) => [name, elements.map(outline)]),
    content: () => pages().map(contentOf),
    join,
    state: pages,
    places: () =>
      pages().flatMap(({ id: pageId, name, elements }) =>
        elements.flatMap((element) => {
          // Returning here leaves out the members of a locked group as well.
          if (element.locked || element.kind === 'image') return []
          const at = { pageId, elementId: element.id }
          const shown = (one: VsdxElement) => `${name}: ${textOf(one).slice(0, 40)}`
          // Elements and members without words get no place, but an untitled group still offers
          // its members.
          return [
            ...(textOf(element) ? [place(at, element.kind, shown(element))] : []),
            ...membersOf(element).flatMap((member) =>
              textOf(member) ? [place({ ...at, memberId: member.id }, 'member of a group', shown(member))] : [],
            ),
          ]
        }),
      ),
    pieces: () =>
      pages().flatMap((page) =>
        page.elements.flatMap((element): Piece[] => {
          if (element.locked || element.hidden) return []
          // A group is a shape with children; an empty list of children leaves it a 'shape'.
          const kind = element.kind === 'shape' && element.children?.length ? 'group' : element.kind
          return [
            {
              kind,
              name: `${element.name ?? ''} "${textOf(element).slice(0, 30)}" on ${page.name}`,
              // The page is opened before its element is chosen, and the answer is read back from
              // the selection.
              select() {
                selection.openPage(page.id)
                selection.select([element.id])
                return selection.elementIds.value.length > 0
              },
              // The first other page that isn't a background, or undefined when there is none.
              elsewhere: () => pages().find(({ id, isBackground }) => id !== page.id && !isBackground)?.id,
            },
          ]
        }),
      ),
    cut() {
      const before = drawing.revision.value
      // Nothing is removed unless the copy succeeded, or the shapes would be lost to the paste
      // that follows.
      if (!clipboard.copyTo(transfer.data)) return false
      clipboard.remove(true)
      return drawing.revision.value !== before
    },
    async paste() {
      const created = await clipboard.pasteFrom(transfer.data)
      // An empty result would otherwise look like a paste that worked, so it fails with the
      // drawing's own message.
      if (created.length === 0) throw new Error(`nothing was pasted: ${drawing.message.value}`)
    },
    selectPasted: nothing,
    caret: () => selection.page.value!.id,
    setCaret: (pageId) => selection.openPage(pageId as number),
    // Gives the type of the action that ran, or a falsy value when the page had no element or the
    // drawing refused.
    edit(roll) {
      const action = anyAction(pages(), roll)
      return action && drawing.run([action]) && action.type
    },
    undo() {
      if (!drawing.canUndo.value) return false
      drawing.undo()
      return true
    },
    redo() {
      if (!drawing.canRedo.value) return false
      drawing.redo()
      return true
    },
    // Needs the session that `open` loaded, so call it before `close`.
    save: () => drawing.session.value!.saveBytes(),
    close: () => scope.stop(),
  }
}

/**
 * Picks a page, then one of its elements, then one of the edits possible there. The rolls serve as
 * indexes, so `roll(n)` has to lie from 0 to n - 1.
 */
function anyAction(pages: readonly VsdxPage[], roll: Dice): VsdxAction | undefined {
  const { id: pageId, elements } = pages[roll(pages.length)]!
  const first = elements[roll(elements.length)]
  // An empty page gives no action, not even one that needs only the page.
  if (!first) return undefined
  // Each element joins with a chance of one in the number of elements. The filter covers the first
  // as well, so its id can stand in the list twice.
  const elementIds = [first.id, ...elements.filter(() => roll(elements.length) === 0).map(({ id }) => id)]
  const elementId = first.id
  // All choices are built before one is taken, so their dice are rolled whichever is chosen. The
  // step sideways, `roll(20) - 10`, runs from -10 to 9.
  const choices: readonly VsdxAction[] = [
    { type: 'element.update', pageId, elementId, changes: { text: `Text & ${roll(50)}` } },
    { type: 'element.update', pageId, elementId, changes: { fill: '#ff0000' } },
    { type: 'elements.move', pageId, elementIds, dx: roll(20) - 10, dy: 5 },
    { type: 'elements.arrange', pageId, elementIds, mode: roll(2) ? 'bringToFront' : 'sendBackward' },
    { type: 'elements.group', pageId, elementIds },
    { type: 'elements.ungroup', pageId, elementIds },
    { type: 'elements.duplicate', pageId, elementIds },
    { type: 'elements.delete', pageId, elementIds },
    { type: 'page.update', pageId, changes: { name: `Name ${roll(1000)}` } },
    { type: 'page.move', pageId, index: roll(pages.length) },
  ]
  return choices[roll(choices.length)]
}

export const documents = keptByHands({ extensions: ['vsdx', 'vsdm'], kernels: ['vsdx-kernel'], open })
