/*
 * Builds the entries of the context menu as plain data, from the pressed element and the state of
 * the editor at that moment. Each group function returns an empty list where it has nothing to
 * offer, and contextCommands joins the groups in menu order. Labels and disabled flags are fixed
 * when the menu is built, while the run functions act on the editor later, when runContextCommand
 * finds the chosen id. Notes, text boxes and tables in headers or footers reuse the same group
 * functions, but with a controller that writes to their own document.
 */
import type { TextIn } from '@/ui/base'
import { effectScope } from 'vue'
import { writeSystemClipboard } from '@/ui/canvas'
import type { MenuItem } from '@/ui/menu'
import {
  type DocxCommand,
  fieldTypeOf,
  findParagraph,
  isTableRepairable,
  isListItem,
  REFERENCE_FIELD_TYPES,
} from '@/word/model'
import { PASTE_OPTIONS } from '../insert/clipboard'
import type { TextRegion } from '@/word/regions'
import { wordAttributes as marks } from '@/word/render'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'
import { paragraphPlacesAround } from './paragraph-places'
import { useDocxTables } from '../tables/tables'
import { textTargetOf } from '../writing/text-target'
import { pressedInlines } from './pressed-inlines'

/**
 * An entry acts through run, or holds further entries in children. Ids must differ within the
 * whole tree of a menu, as runContextCommand stops at the first match.
 */
export interface ContextCommand extends MenuItem {
  readonly run?: () => unknown
  readonly children?: readonly ContextCommand[]
}

/**
 * Searches depth first: for 'row-above' the entry 'table-insert' doesn't match, so its children
 * are tried next. The result says that the id was found, not that the command succeeded. A promise
 * from run isn't awaited, and disabled isn't looked at, so the caller has to hold back disabled
 * entries.
 */
export function runContextCommand(commands: readonly ContextCommand[], id: string): boolean {
  return commands.some((command) => {
    if (command.id === id) void command.run?.()
    return command.id === id || runContextCommand(command.children ?? [], id)
  })
}

/** What the menu offers for the place that was pressed. The caret goes there, unless it lies in what is selected. */
export function contextCommands(editor: DocxEditorController, event: MouseEvent): readonly ContextCommand[] {
  // An event target may be null or no element at all, and closest exists on elements only.
  const target = event.target instanceof Element ? event.target : undefined
  const isOff = editor.readonlySurface.value
  const region = target?.closest<HTMLElement>(`[${REGION}]`)
  // A pressed header or footer ends the matter here, so that no entry acts on a selection in the
  // body text.
  if (region) return regionCommands(editor, region, isOff)
  // The order here is the order in the menu. Clipboard and revision entries are built for a
  // read-only document too, as they disable themselves where needed; the other groups are left
  // out. With a table selected, paragraphCommands stays away because tableCommands puts the same
  // two entries, with the same ids, into its insert submenu.
  return [
    ...clipboardCommands(editor, isOff),
    ...(isOff || editor.selectedTable.value ? [] : paragraphCommands(editor)),
    ...revisionCommands(editor, target),
    ...(isOff ? [] : commentCommands(editor, target)),
    ...(isOff ? [] : checkBoxCommands(editor, event)),
    ...(isOff ? [] : fieldCommands(editor, target)),
    ...(isOff ? [] : generatedListCommands(editor)),
    ...(isOff ? [] : smartArtCommands(editor)),
    ...(isOff ? [] : tableCommands(editor)),
    ...(isOff ? [] : listCommands(editor)),
    ...(isOff ? [] : textCommands(editor)),
  ]
}

/**
 * Takes any controller, so textRegionCommands can pass that of a note or text box and have its
 * selection decide what is enabled.
 */
function clipboardCommands(editor: DocxEditorController, isOff: boolean): readonly ContextCommand[] {
  const { tr } = editor
  const { selection } = editor.snapshot.value
  // A selection without a kind counts as text. Only a collapsed text selection is empty: a
  // selected table also has anchor and focus in one place, yet it can be cut and copied.
  const isEmpty = !selection || ((selection.kind ?? 'text') === 'text' && isCollapsed(selection))
  return [
    {
      id: 'cut',
      icon: 'cut',
      label: tr('docx.home.cut'),
      disabled: isOff || isEmpty,
      run: () => editor.runClipboardCommand('cut'),
    },
    {
      id: 'copy',
      icon: 'copy',
      label: tr('docx.home.copy'),
      disabled: isEmpty,
      run: () => editor.runClipboardCommand('copy'),
    },
    {
      id: 'paste',
      icon: 'paste',
      label: tr('docx.home.paste'),
      disabled: isOff,
      run: () => editor.runClipboardCommand('paste'),
    },
    ...PASTE_OPTIONS.filter(([id]) => id !== 'source').map(([id, icon, key]) => ({
      id: `paste.${id}`,
      icon,
      label: tr(key),
      disabled: isOff,
      // The id without its "paste." prefix goes to the editor; the prefix only marks the entry
      // within the menu.
      run: () => editor.runPasteOption(id),
    })),
  ]
}

/**
 * Serves both as the selector that finds the region and as the source of the last part of its
 * label key, so each value of this attribute needs a translation under docx.context.edit.
 */
const REGION = 'data-word-header-footer'

/** A header or footer isn't part of the text around the selection. */
function regionCommands(editor: DocxEditorController, region: HTMLElement, isOff: boolean): readonly ContextCommand[] {
  const { tr } = editor
  // Three or more line breaks in a row shrink to two: "A\n\n\n\nB" becomes "A\n\nB". A region with
  // nothing but white space ends up empty, which disables copying.
  const text = region.innerText.replace(/\n{3,}/g, '\n\n').trim()
  return [
    {
      id: 'region-edit',
      icon: 'editor',
      label: tr(`docx.context.edit.${region.getAttribute(REGION) as TextIn<'docx.context.edit'>}`),
      disabled: isOff,
      // It opens as by a double click.
      run: () => region.dispatchEvent(new MouseEvent('dblclick')),
    },
    {
      id: 'region-copy',
      icon: 'copy',
      label: tr('docx.context.copyText'),
      disabled: text === '',
      // Copies the text as it was read when the menu was built. A falsy result of the write brings
      // up the warning instead of passing silently.
      async run() {
        if (await writeSystemClipboard({ plainText: text })) return
        editor.showClipboardStatus(tr('docx.clipboard.copyDenied'), 'warning')
      },
    },
  ]
}

/** Tracked changes under the pointer. */
function revisionCommands(editor: DocxEditorController, target: Element | undefined): readonly ContextCommand[] {
  const { tr } = editor
  // The nearest marked ancestor counts, whether it carries a list of ids or a single one; the list
  // is preferred where it has both.
  const mark = target?.closest(`[${marks.revisionIds}], [${marks.revisionId}]`)
  const named = mark?.getAttribute(marks.revisionIds) ?? mark?.getAttribute(marks.revisionId) ?? ''
  const pending = new Set(editor.pendingRevisions.value.map(({ id }) => id))
  // Ids may be parted by blanks or commas. What is no longer pending drops out: "4, 7" with only 7
  // pending leaves ["7"], and with none left there is no entry at all.
  const revisionIds = named.split(/[\s,]+/).filter((id) => pending.has(id))
  if (revisionIds.length === 0) return []
  const { value: table } = editor.selectedTable
  // True only if each row of the selected table carries one of the pressed revisions. One row
  // without a revision, or with another one, makes it false; without a selected table it is
  // undefined and bars nothing.
  const isWholeTable = table?.rows.every(({ revision }) => revision && revisionIds.includes(revision.id))
  // This reason bars accepting and rejecting alike. Read-only comes first, so its text is shown
  // when tracking is locked as well.
  const reason = editor.readonlySurface.value
    ? tr('docx.status.readOnly')
    : editor.trackingLocked.value
      ? tr('docx.collab.status.trackingLocked')
      : undefined
  return (['accept', 'reject'] as const).map((decision) => {
    // Who rejects something in a new table doesn't mean the table.
    const barred = reason ?? (decision === 'reject' && isWholeTable ? tr('docx.revisions.keepsTable') : undefined)
    // The reason doubles as the description, so a disabled entry tells why it can't be used.
    return {
      id: `revision-${decision}`,
      icon: decision === 'accept' ? 'check' : 'close',
      label: tr(`docx.revisions.${decision}`),
      separatorBefore: decision === 'accept',
      disabled: barred !== undefined,
      ...(barred !== undefined && { description: barred }),
      // Both decisions cover all pending revisions of the pressed mark, not just the first.
      run: () => editor.decideRevisions(decision, revisionIds),
    }
  })
}

/** For the comment that the pressed text has. */
function commentCommands(editor: DocxEditorController, target: Element | undefined): readonly ContextCommand[] {
  const { tr } = editor
  const id = target?.closest('[data-comment-id]')?.getAttribute('data-comment-id')
  const { document, selection } = editor.snapshot.value
  const isText = selection && (selection.kind ?? 'text') === 'text'
  // The comment on the pressed element wins. Without one, or when its id isn't among the comments
  // of the document, the focus of a text selection decides; object and table selections have no
  // such fallback.
  const thread =
    document.comments.find((comment) => comment.id === id) ??
    (isText ? editor.commentAtPosition(selection.focus) : undefined)
  if (!thread) return []
  // A thread without the flag counts as open, so it is offered for resolving.
  const { id: commentId, resolved = false } = thread
  return [
    {
      id: 'comment-answer',
      icon: 'comments',
      label: tr('docx.comments.answer'),
      separatorBefore: true,
      run: () => editor.activateCommentAnchor(commentId),
    },
    {
      id: 'comment-resolve',
      icon: resolved ? 'reload' : 'check',
      label: tr(resolved ? 'docx.comments.reopen' : 'docx.comments.resolve'),
      // Turns the state around as it was when the menu opened, which keeps the action in step with
      // the label that was shown.
      run: () => editor.commentHost.resolveComment(commentId, !resolved),
    },
    {
      id: 'comment-delete',
      icon: 'comment-delete',
      label: tr('docx.comments.delete'),
      run: () => editor.removeComment(thread),
    },
  ]
}

/** For all check boxes of the selection, or for the one that was pressed. */
function checkBoxCommands(editor: DocxEditorController, event: MouseEvent): readonly ContextCommand[] {
  const { tr } = editor
  const boxes = editor.checkBoxesFor(event)
  const [box] = boxes
  if (!box) return []
  // Locked boxes have no say in whether an entry is enabled.
  const free = boxes.filter((one) => !editor.isCheckBoxLocked(one))
  // Enabled as soon as one free box would change. With two free boxes checked and one not, both
  // directions are open; with all three checked, only unchecking is.
  const tick = (isChecked: boolean, label: string): ContextCommand => ({
    id: isChecked ? 'check-boxes-check' : 'check-boxes-uncheck',
    icon: isChecked ? 'check-box' : 'check-box-outline',
    label,
    disabled: !free.some(({ checked }) => checked !== isChecked),
    run: () => editor.tickCheckBoxes(boxes, isChecked),
  })
  // Several boxes get both directions, since they may differ among themselves. A single box gets
  // one entry that turns it around, and then those for its kind.
  if (boxes.length > 1) {
    const count = boxes.length
    return [
      { ...tick(true, tr('docx.checkBox.checkAll', { count })), separatorBefore: true },
      tick(false, tr('docx.checkBox.uncheckAll', { count })),
    ]
  }
  const { kind, target } = box
  return [
    { ...tick(!box.checked, tr(box.checked ? 'docx.checkBox.uncheck' : 'docx.checkBox.check')), separatorBefore: true },
    ...(kind === 'formField'
      ? [
          {
            id: 'check-box-options',
            label: tr('docx.checkBox.options'),
            // Relies on a box of kind formField having a fieldId in its target; the assertion only
            // quiets the type checker.
            run: () => editor.openFormCheckBox(target.fieldId!),
          },
        ]
      : []),
    ...(kind === 'contentControl'
      ? [
          {
            id: 'check-box-properties',
            label: tr('docx.checkBox.properties'),
            // Likewise, a box of kind contentControl must have an id in its target.
            run: () => editor.selectContentControl(target.id!, true),
          },
        ]
      : []),
  ]
}

/**
 * Takes tr and applyChange out of the controller and calls them bare, so they must work without
 * "this". The controller passed in decides which document loses the link, and linkId has to come
 * from that same document.
 */
const removeLink = ({ tr, applyChange }: DocxEditorController, linkId: string): ContextCommand => ({
  id: 'link-remove',
  icon: 'link-off',
  label: tr('docx.context.removeLink'),
  separatorBefore: true,
  run: () => applyChange({ type: 'link.remove', linkId }),
})

/**
 * Whether a link can be inserted is read once, when the menu is built; if not, the entry is absent
 * and not merely disabled.
 */
const insertLink = ({ tr, canInsertLink, openLinkDialog }: DocxEditorController): readonly ContextCommand[] =>
  canInsertLink.value ? [{ id: 'link', icon: 'link-action', label: tr('docx.insert.link'), run: openLinkDialog }] : []

/** For the note or text box that is typed in, which is a document of its own. */
export function textRegionCommands(editor: DocxEditorController, { target }: MouseEvent): readonly ContextCommand[] {
  // Everything below uses this controller and not the editor: the offsets of the pressed element
  // and the link ids belong to the document of the region.
  const region = textTargetOf(editor)
  const pressed = pressedInlines(region.snapshot.value.document, target instanceof Element ? target : undefined)
  // The nodes run from outermost to innermost, so the last match is the link closest to the
  // pressed text.
  const link = pressed.findLast(({ type }) => type === 'hyperlink')
  return [...clipboardCommands(region, false), ...(link ? [removeLink(region, link.id)] : []), ...insertLink(region)]
}

/**
 * The innermost link or field decides alone. For a field within a link only the field entries
 * appear; for a link within a field, only the removal of the link.
 */
function fieldCommands(editor: DocxEditorController, target: Element | undefined): readonly ContextCommand[] {
  const { tr } = editor
  const node = pressedInlines(editor.snapshot.value.document, target).findLast(
    ({ type }) => type === 'hyperlink' || type === 'field',
  )
  if (node?.type === 'hyperlink') return [removeLink(editor, node.id)]
  if (node?.type === 'field') {
    // Updating and unlinking are there for every field. Entries for citations and references come
    // before them, each under its own condition.
    return [
      ...(editor.isCitation(node.id)
        ? [
            {
              id: 'citation-edit',
              icon: 'quote' as const,
              label: tr('docx.citation.edit'),
              separatorBefore: true,
              run: () => editor.openCitationDialog(node.id),
            },
            ...citedSourceCommand(editor, node.id),
            { id: 'citation-update', label: tr('docx.references.updateCitations'), run: editor.updateCitations },
          ]
        : []),
      ...(REFERENCE_FIELD_TYPES.includes(fieldTypeOf(node))
        ? [
            {
              id: 'reference-go',
              icon: 'anchor' as const,
              label: tr('docx.references.goToSource'),
              separatorBefore: true,
              run: () => editor.goToReferenceSource(node.id),
            },
            {
              id: 'reference-edit',
              label: tr('docx.references.editReference'),
              run: () => editor.openCrossReferenceDialog(node.id),
            },
          ]
        : []),
      {
        id: 'field-update',
        icon: 'reload',
        label: tr('docx.context.updateField'),
        separatorBefore: true,
        run: () => editor.applyChange({ type: 'field.update', fieldId: node.id }),
      },
      {
        id: 'field-unlink',
        label: tr('docx.context.unlinkField'),
        run: () => editor.applyChange({ type: 'field.unlink', fieldId: node.id }),
      },
    ]
  }
  return []
}

/** To describe the work that a citation names first. */
function citedSourceCommand(editor: DocxEditorController, fieldId: string): readonly ContextCommand[] {
  // The id may belong to no known source. Then the entry is dropped, because the dialog is opened
  // with the source itself and not with its id.
  const id = editor.citedSourceOf(fieldId)
  const source = editor.citationSources.value.find((one) => one.id === id)
  if (!source) return []
  return [{ id: 'source-edit', label: editor.tr('docx.source.edit'), run: () => editor.openSourceDialog(source) }]
}

/** For the contents list, index or other list that the caret stands in. */
function generatedListCommands(editor: DocxEditorController): readonly ContextCommand[] {
  const { tr } = editor
  const list = editor.activeGeneratedList.value
  if (!list) return []
  // Only these two kinds have a dialog for options. The cast merely satisfies the type checker:
  // for another kind the lookup gives undefined, and the options entry below is left out.
  const options = { tableOfContents: editor.openContentsDialog, index: editor.openIndexDialog }[list.kind as 'index']
  return [
    {
      id: 'list-update',
      icon: 'reload',
      label: tr('docx.toc.updateThis'),
      separatorBefore: true,
      run: () => editor.updateGeneratedLists([list]),
    },
    {
      id: 'list-pages',
      label: tr('docx.toc.updatePages'),
      // Same call as for the full update, narrowed by the second argument to the page numbers.
      run: () => editor.updateGeneratedLists([list], 'pageNumbers'),
    },
    ...(options
      ? [{ id: 'list-options', icon: 'editor' as const, label: tr('docx.toc.options'), run: () => options(list) }]
      : []),
    {
      id: 'list-remove',
      icon: 'trash',
      label: tr('common.delete'),
      danger: true,
      run: () => editor.removeGeneratedList(list.id),
    },
  ]
}

/** For the diagram that is selected. */
function smartArtCommands(editor: DocxEditorController): readonly ContextCommand[] {
  const { tr } = editor
  if (!editor.selectedSmartArt.value) return []
  return [
    {
      id: 'smartart-edit-text',
      icon: 'pane-text',
      label: tr('docx.smartArt.editText'),
      separatorBefore: true,
      // The pane has no method for opening; setting the shared ref is what shows it.
      run: () => (editor.smartArtPaneOpen.value = true),
    },
    {
      id: 'smartart-reset',
      icon: 'background-reset',
      label: tr('docx.smartArt.reset'),
      run: () => editor.changeSelectedSmartArt({ type: 'format.reset' }),
    },
    {
      id: 'smartart-convert-to-text',
      icon: 'text-box',
      label: tr('docx.smartArt.convertToText'),
      run: () => editor.convertSelectedSmartArt('text'),
    },
    {
      id: 'smartart-convert-to-shapes',
      icon: 'shape-gallery',
      label: tr('docx.smartArt.convertToShapes'),
      run: () => editor.convertSelectedSmartArt('shapes'),
    },
  ]
}

/** Room for text before and behind a block, where a control, list or object leaves none. */
function newParagraphs(editor: DocxEditorController, blockId: string): readonly ContextCommand[] {
  const { tr } = editor
  // Found when the menu is built and kept for both commands, so they depend on the document as it
  // stood then.
  const places = paragraphPlacesAround(editor.snapshot.value.document, blockId)
  // The computed key sends just one side. For a block in a list that ends with block "p9",
  // add('after') yields { after: "p9" }, and the paragraph lands behind the whole list.
  const add = (place: 'before' | 'after') => () =>
    editor.applyChange({ type: 'paragraph.insert', [place]: places[place], outsideContentControl: true })
  return [
    { id: 'paragraph-before', label: tr('docx.context.paragraphBefore'), separatorBefore: true, run: add('before') },
    { id: 'paragraph-after', label: tr('docx.context.paragraphAfter'), run: add('after') },
  ]
}

function paragraphCommands(editor: DocxEditorController): readonly ContextCommand[] {
  const { selection } = editor.snapshot.value
  // Objects count by their anchor block even though their range spans one position, so a selected
  // object still gets the entries.
  const isText = (selection?.kind ?? 'text') === 'text'
  // Selected letters are the matter of the menu then, and not their paragraph.
  return !selection || (isText && !isCollapsed(selection)) ? [] : newParagraphs(editor, selection.anchor.blockId)
}

/**
 * Reads and writes only through the controller it is given. regionTableCommands depends on that
 * when it passes one that stands for a header or footer.
 */
function tableCommands(editor: DocxEditorController): readonly ContextCommand[] {
  const { tr } = editor
  // Selected table of the given controller; the submenus are built only when there is one, as
  // their entries need its id.
  const table = editor.selectedTable.value
  if (!table) return []
  return [
    {
      id: 'table-insert',
      icon: 'row-add',
      label: tr('docx.tabs.insert'),
      separatorBefore: true,
      children: [
        { id: 'row-above', label: tr('docx.table.insertAbove'), run: () => editor.insertRow('above') },
        { id: 'row-below', label: tr('docx.table.insertBelow'), run: () => editor.insertRow('below') },
        { id: 'column-left', label: tr('docx.table.insertLeft'), run: () => editor.insertColumn('left') },
        { id: 'column-right', label: tr('docx.table.insertRight'), run: () => editor.insertColumn('right') },
        ...newParagraphs(editor, table.id),
      ],
    },
    {
      id: 'table-delete',
      icon: 'trash',
      label: tr('common.delete'),
      children: [
        { id: 'delete-rows', label: tr('docx.table.delete.rows'), run: editor.deleteRows },
        { id: 'delete-columns', label: tr('docx.table.delete.columns'), run: editor.deleteColumns },
        { id: 'delete-table', label: tr('docx.table.delete.table'), run: editor.deleteTable },
      ],
    },
    ...(isTableRepairable(table)
      ? [
          {
            id: 'table-repair',
            label: tr('docx.table.repair'),
            // Names the table by id, so the repair reaches this table even if the selection has
            // moved on.
            run: () => editor.applyChange({ type: 'table.repair', tableId: table.id }),
          },
        ]
      : []),
    ...(editor.canMergeCells.value
      ? [{ id: 'merge', icon: 'merge-cells' as const, label: tr('docx.table.mergeCells'), run: editor.mergeCells }]
      : []),
    ...(editor.canSplitCell.value
      ? [{ id: 'split', icon: 'split-cells' as const, label: tr('docx.table.splitCell'), run: editor.splitCell }]
      : []),
  ]
}

/** For the table in a header or footer, which is edited as a document of its own. */
export function regionTableCommands(
  editor: DocxEditorController,
  { snapshot, write }: Pick<TextRegion, 'snapshot' | 'write'>,
): readonly ContextCommand[] {
  // These members take the place of the editor's own, so that reading and writing go to the
  // region. A single command is wrapped in a list, since write takes several.
  const own = {
    snapshot,
    applyChange: (command: DocxCommand) => write([command]),
    applyChanges: write,
    // Goes straight to write, without the confirmation that the name speaks of.
    dispatchConfirmingUnmarked: (commands: readonly DocxCommand[]) => write(commands),
  }
  // The editor becomes the prototype: what isn't replaced here, such as tr, is still found on it,
  // and the editor itself stays unchanged. Copying descriptors instead of values defines the
  // members on the new object even where the editor has an accessor of that name.
  const region = Object.create(editor, Object.getOwnPropertyDescriptors(own)) as DocxEditorController
  // Detached, so that the scope isn't tied to one that happens to be active when the menu is
  // opened.
  const scope = effectScope(true)
  // The table functions are made anew from the region, which must already have its own snapshot
  // and write functions by now. Their members then cover those inherited from the editor. A fresh
  // scope is active, so run does return their object.
  Object.defineProperties(region, Object.getOwnPropertyDescriptors(scope.run(() => useDocxTables(region))!))
  // The menu needs the state of this moment only, so effects that were set up in the scope end
  // here and don't pile up with each opened menu.
  scope.stop()
  return tableCommands(region)
}

/** The number of this item; those behind it go on from there. */
async function setListValue(editor: DocxEditorController) {
  const { tr } = editor
  // One to nine digits, with blanks around them allowed: " 12 " and "0" pass, "-1" and "1.5"
  // don't. The greatest value, 999999999, still fits a signed 32-bit integer.
  const isNumber = (text: string) => /^\d{1,9}$/.test(text.trim())
  // Noted before the question is asked, because the selection may be another one by the time it is
  // answered.
  const asked = editor.selectedParagraphIds()
  const [first] = asked
  const markers = editor.controller.listMarkers(editor.snapshot.value.document, [])
  // The first marker suggests the value if it holds exactly one number: "(3)" gives 3. A bullet, a
  // marker such as "1.2." or a missing one gives 1.
  const text = await editor.dialogs.prompt(tr('docx.list.start'), {
    title: tr('docx.list.setValue'),
    value: /^\D*(\d+)\D*$/.exec(markers?.[first!] ?? '')?.[1] ?? '1',
    confirmLabel: tr('docx.dialog.apply'),
    validate: (typed) => (isNumber(typed) ? undefined : tr('docx.list.wholeNumber')),
  })
  // The question may outlive the item, its list, or the right to write.
  if (!text || !isNumber(text) || editor.readonlySurface.value) return
  // Read again after the wait; the snapshot from before the question may be out of date.
  const { document } = editor.snapshot.value
  // Paragraphs that were deleted or left their list in the meantime drop out.
  const items = asked.filter((id) => {
    const paragraph = findParagraph(document, id)
    return paragraph && isListItem(paragraph)
  })
  // Number ignores blanks at the ends, so " 12 " counts as 12.
  editor.changeList({ action: 'restart', startAt: Number(text) }, items)
}

function listCommands(editor: DocxEditorController): readonly ContextCommand[] {
  const { tr } = editor
  const { document, selection } = editor.snapshot.value
  const paragraph = selection ? findParagraph(document, selection.anchor.blockId) : undefined
  // Numbering on the anchor paragraph is enough, and so is a list type in the format of the
  // selection; the group is absent only if both are missing.
  if (!paragraph?.numbering && !editor.selectionFormat.value.listType) return []
  // Levels run from 0 to 8. An unknown level counts as 0, which disables promoting and leaves
  // demoting open.
  const level = editor.selectionFormat.value.listLevel ?? 0
  // Only startNew and restart carry a start value, which is 1 here; another number goes through
  // setListValue.
  const change = (action: 'promote' | 'demote' | 'continue' | 'startNew' | 'restart') => () =>
    editor.changeList({ action, ...(action === 'startNew' || action === 'restart' ? { startAt: 1 } : {}) })
  return [
    {
      id: 'list-promote',
      icon: 'indent-decrease',
      label: tr('docx.paragraph.promoteList'),
      disabled: level <= 0,
      separatorBefore: true,
      run: change('promote'),
    },
    {
      id: 'list-demote',
      icon: 'indent-increase',
      label: tr('docx.paragraph.demoteList'),
      disabled: level >= 8,
      run: change('demote'),
    },
    { id: 'list-continue', label: tr('docx.list.continue'), run: change('continue') },
    { id: 'list-start-new', icon: 'numbered-list', label: tr('docx.list.startNew'), run: change('startNew') },
    { id: 'list-restart', label: tr('docx.list.restart'), run: change('restart') },
    { id: 'list-set-value', label: tr('docx.list.setValue'), run: () => setListValue(editor) },
    {
      id: 'list-customize',
      label: tr('docx.list.change'),
      separatorBefore: true,
      run: () => editor.openListDesigner(),
    },
  ]
}

function textCommands(editor: DocxEditorController): readonly ContextCommand[] {
  const { tr } = editor
  // The control is captured now, so its properties open for the one that was selected when the
  // menu was built.
  const control = editor.selectedContentControl.value
  return [
    {
      id: 'paragraph',
      icon: 'paragraph',
      label: tr('docx.paragraph.dialog'),
      separatorBefore: true,
      run: editor.openParagraphDialog,
    },
    {
      id: 'comment',
      icon: 'comment-add',
      label: tr('docx.comments.new'),
      run: editor.openNewCommentComposer,
    },
    ...(control
      ? [
          {
            id: 'control',
            icon: 'content-control' as const,
            label: tr('docx.contentControls.properties'),
            run: () => editor.selectContentControl(control.id, true),
          },
        ]
      : []),
    ...insertLink(editor),
  ]
}
