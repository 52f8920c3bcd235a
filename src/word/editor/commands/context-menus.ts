/*
 * Builds the context menus at the moment of the press, for the body, for a header or footer, and
 * for a note or text box. Section functions look at the pressed element and at the editor's state,
 * and return the commands that fit there; menuItems makes the entries from them. What a command
 * acts on, such as a link, comment or list, is fixed when the menu is built, while the editor that
 * carries it out is handed to its run function. That is why the same commands can serve a region
 * that has a document of its own.
 */
import { effectScope } from 'vue'
import type { TextIn, TextKey } from '@/ui/base'
import { writeSystemClipboard } from '@/ui/canvas'
import { type CommandItem, menuItems } from '@/ui/commands'
import { type DocxCommand, fieldTypeOf, isTableRepairable, REFERENCE_FIELD_TYPES } from '@/word/model'
import type { TextRegion } from '@/word/regions'
import { wordAttributes as marks } from '@/word/render'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'
import { paragraphPlacesAround } from '../selection/paragraph-places'
import { pressedInlines } from '../selection/pressed-inlines'
import { useDocxTables } from '../tables/tables'
import { textTargetOf } from '../writing/text-target'
import { takesText, typedIn, type WordCommand, type WordCondition } from './conditions'
import { WORD_COMMANDS as ALL } from './index'
import { isInList, listCommands } from './lists'
import { tableInsertions } from './table'

/**
 * Entries may be false or undefined, so that a section can write a condition in front of a command
 * and leave it out that way.
 */
type Section = readonly (WordCommand | false | undefined)[]

/**
 * Marks the element of a header or footer. Its value is also the last part of a text key, so each
 * value needs a text under docx.context.edit.
 */
const REGION = 'data-word-header-footer'

/** What the menu offers for the place that was pressed. The caret goes there, unless it lies in what is selected. */
export function contextItems(editor: DocxEditorController, event: MouseEvent): CommandItem[] {
  // An event's target needn't be an element. Without one, the sections that look for a pressed
  // mark find none, and the others go by the selection.
  const target = event.target instanceof Element ? event.target : undefined
  const region = target?.closest<HTMLElement>(`[${REGION}]`)
  // This has to come first: the sections below read the selection of the body, which has nothing
  // to do with a pressed header or footer.
  if (region) return menuItems(editor, [regionSection(region)])
  // A read-only surface keeps the clipboard and the tracked changes in its menu. Their own
  // conditions still decide which of these entries can be used.
  const isOff = editor.readonlySurface.value
  return menuItems(editor, [
    CLIPBOARD,
    isOff || editor.selectedTable.value ? [] : paragraphSection(editor),
    revisionSection(editor, target),
    ...(isOff
      ? []
      : [
          commentSection(editor, target),
          checkBoxSection(editor, event),
          ...fieldSections(editor, target),
          generatedListSection(editor),
          smartArtSection(editor),
          tableSection(editor),
          ...listSections(editor),
          textSection(editor),
        ]),
  ])
}

/**
 * The commands are looked up while the module loads, so the table in './index' has to be filled by
 * then. Body and text regions share this list.
 */
const CLIPBOARD: Section = [
  ALL['edit.cut'],
  ALL['edit.copy'],
  ALL['edit.paste'],
  ALL['edit.pasteMatching'],
  ALL['edit.pastePicture'],
  ALL['edit.pasteText'],
]

/** A header or footer isn't part of the text around the selection. */
function regionSection(region: HTMLElement): Section {
  // Three or more line breaks in a row shrink to two, so four between two lines leave one blank
  // line. A region of mere white space ends up with no text, and copying is then refused.
  const text = region.innerText.replace(/\n{3,}/g, '\n\n').trim()
  return [
    {
      id: 'edit.region',
      text: `docx.context.edit.${region.getAttribute(REGION) as TextIn<'docx.context.edit'>}`,
      icon: 'editor',
      can: [takesText],
      // It opens as by a double click.
      run: () => region.dispatchEvent(new MouseEvent('dblclick')),
    },
    {
      id: 'edit.copyRegion',
      text: 'docx.context.copyText',
      icon: 'copy',
      can: [() => text !== '' || 'docx.cannot.empty'],
      // The text comes from the pressed region and not from the selection, so it is written to the
      // clipboard directly. If that doesn't succeed, the user gets a warning.
      async run({ showClipboardStatus, tr }) {
        if (await writeSystemClipboard({ plainText: text })) return
        showClipboardStatus(tr('docx.clipboard.copyDenied'), 'warning')
      },
    },
  ]
}

/** Tracked changes under the pointer. */
function revisionSection(editor: DocxEditorController, target: Element | undefined): Section {
  // The nearest marked ancestor counts. If it has both attributes, the one for several ids wins
  // over the one for a single id.
  const mark = target?.closest(`[${marks.revisionIds}], [${marks.revisionId}]`)
  const named = mark?.getAttribute(marks.revisionIds) ?? mark?.getAttribute(marks.revisionId) ?? ''
  const pending = new Set(editor.pendingRevisions.value.map(({ id }) => id))
  // Ids are parted by spaces or commas, and those no longer pending drop out: with "a, b" on the
  // mark and only b pending, the menu decides b alone. If none is left, there is no section.
  const revisionIds = named.split(/[\s,]+/).filter((id) => pending.has(id))
  if (revisionIds.length === 0) return []
  const { value: table } = editor.selectedTable
  // True if each row of the selected table carries one of the pressed revisions. Without a table
  // it is undefined, and rejecting isn't held back.
  const isWholeTable = table?.rows.every(({ revision }) => revision && revisionIds.includes(revision.id))
  const isUnlocked: WordCondition = ({ trackingLocked }) => !trackingLocked.value || 'docx.collab.status.trackingLocked'
  // Who rejects something in a new table doesn't mean the table.
  const leavesTable: WordCondition = () => !isWholeTable || 'docx.revisions.keepsTable'
  return (['accept', 'reject'] as const).map((decision) => ({
    id: `review.${decision}`,
    text: `docx.revisions.${decision}`,
    icon: decision === 'accept' ? 'check' : 'close',
    can: [takesText, isUnlocked, ...(decision === 'reject' ? [leavesTable] : [])],
    // One entry decides all pending changes of the mark together, for example when text has been
    // both inserted and formatted.
    run: ({ decideRevisions }) => decideRevisions(decision, revisionIds),
  }))
}

/** For the comment that the pressed text has. */
function commentSection(editor: DocxEditorController, target: Element | undefined): Section {
  const id = target?.closest('[data-comment-id]')?.getAttribute('data-comment-id')
  const { document, selection } = editor.snapshot.value
  const isText = selection && (selection.kind ?? 'text') === 'text'
  // The comment under the pointer comes first. If there is none, the one at the moving end of a
  // text selection is taken; a selection without a kind counts as text.
  const thread =
    document.comments.find((comment) => comment.id === id) ??
    (isText ? editor.commentAtPosition(selection.focus) : undefined)
  if (!thread) return []
  const { id: commentId, resolved = false } = thread
  // Hosts may keep some of it to others.
  const item = editor.commentItems.value.find((one) => one.id === commentId)
  // Only an explicit false takes the action away. A comment without an item, or an item without
  // the flag, leaves it open.
  const may = (action: 'canReply' | 'canResolve' | 'canDelete') => (): true | TextKey =>
    item?.[action] !== false || 'docx.cannot.thisComment'
  return [
    {
      id: 'review.answer',
      text: 'docx.comments.answer',
      icon: 'comments',
      can: [may('canReply')],
      run: ({ activateCommentAnchor }) => activateCommentAnchor(commentId),
    },
    {
      id: 'review.resolve',
      text: resolved ? 'docx.comments.reopen' : 'docx.comments.resolve',
      icon: resolved ? 'reload' : 'check',
      can: [may('canResolve')],
      // The entry turns the state round: a resolved thread offers to reopen and passes false, an
      // open one passes true.
      run: ({ commentHost }) => commentHost.resolveComment(commentId, !resolved),
    },
    {
      id: 'review.deleteComment',
      text: 'docx.comments.delete',
      icon: 'comment-delete',
      can: [may('canDelete')],
      run: ({ removeComment }) => removeComment(thread),
    },
  ]
}

/** For all check boxes of the selection, or for the one that was pressed. */
function checkBoxSection(editor: DocxEditorController, event: MouseEvent): Section {
  const boxes = editor.checkBoxesFor(event)
  const [box] = boxes
  if (!box) return []
  // Locked boxes don't count when it is decided what can be done. With one locked box that is
  // ticked and two free ones that aren't, checking is possible, but unchecking is refused because
  // no free box is ticked.
  const free = boxes.filter((one) => !editor.isCheckBoxLocked(one))
  const tick = (isChecked: boolean, text: 'check' | 'uncheck' | 'checkAll' | 'uncheckAll'): WordCommand => ({
    id: isChecked ? 'edit.check' : 'edit.uncheck',
    text: ({ tr }) => tr(`docx.checkBox.${text}`, { count: boxes.length }),
    icon: isChecked ? 'check-box' : 'check-box-outline',
    can: [
      () => free.length > 0 || 'docx.cannot.lockedBox',
      () => free.some(({ checked }) => checked !== isChecked) || 'docx.cannot.ticked',
    ],
    run: ({ tickCheckBoxes }) => tickCheckBoxes(boxes, isChecked),
  })
  // Several boxes may differ in state, so both directions are offered. A single box gets just the
  // opposite of what it is now.
  if (boxes.length > 1) return [tick(true, 'checkAll'), tick(false, 'uncheckAll')]
  const { kind, target } = box
  return [
    tick(!box.checked, box.checked ? 'uncheck' : 'check'),
    kind === 'formField' && {
      id: 'edit.checkBoxOptions',
      text: 'docx.checkBox.options',
      // The kind tells which id the target has: fieldId for a form field, id for a content
      // control. The assertions rest on that check.
      run: ({ openFormCheckBox }) => openFormCheckBox(target.fieldId!),
    },
    kind === 'contentControl' && {
      id: 'edit.checkBoxProperties',
      text: 'docx.checkBox.properties',
      run: ({ selectContentControl }) => selectContentControl(target.id!, true),
    },
  ]
}

/**
 * The change goes through the editor that run receives, so this works for a link in the body as
 * well as for one in a text region.
 */
const removeLink = (linkId: string): WordCommand => ({
  id: 'edit.removeLink',
  text: 'docx.context.removeLink',
  icon: 'link-off',
  can: [takesText],
  run: ({ applyChange }) => applyChange({ type: 'link.remove', linkId }),
})
const linkFor = (editor: DocxEditorController) => editor.canInsertLink.value && ALL['insert.link']

/** For the note or text box that is typed in, which is a document of its own. */
export function textRegionItems(editor: DocxEditorController, { target }: MouseEvent): CommandItem[] {
  // Pressed inlines have to be looked up in the region's own document, and the commands have to
  // get the region, or they would act on the body.
  const region = textTargetOf(editor)
  const pressed = pressedInlines(region.snapshot.value.document, target instanceof Element ? target : undefined)
  const link = pressed.findLast(({ type }) => type === 'hyperlink')
  return menuItems(region, [CLIPBOARD, [link && removeLink(link.id), linkFor(region)]])
}

function fieldSections(editor: DocxEditorController, target: Element | undefined): readonly Section[] {
  // One inline decides for the menu, the last link or field among those pressed. A link offers its
  // removal and nothing else; a field gets groups for citations, for references and for updating,
  // of which the first two may be empty.
  const node = pressedInlines(editor.snapshot.value.document, target).findLast(
    ({ type }) => type === 'hyperlink' || type === 'field',
  )
  if (node?.type === 'hyperlink') return [[removeLink(node.id)]]
  if (node?.type !== 'field') return []
  const { id: fieldId } = node
  return [
    editor.isCitation(fieldId)
      ? [
          {
            id: 'references.editCitation',
            text: 'docx.citation.edit',
            icon: 'quote',
            run: ({ openCitationDialog }) => openCitationDialog(fieldId),
          },
          citedSource(editor, fieldId),
          ALL['references.updateCitations'],
        ]
      : [],
    REFERENCE_FIELD_TYPES.includes(fieldTypeOf(node))
      ? [
          {
            id: 'references.goToSource',
            text: 'docx.references.goToSource',
            icon: 'anchor',
            run: ({ goToReferenceSource }) => goToReferenceSource(fieldId),
          },
          {
            id: 'references.edit',
            text: 'docx.references.editReference',
            run: ({ openCrossReferenceDialog }) => openCrossReferenceDialog(fieldId),
          },
        ]
      : [],
    [
      {
        id: 'references.updateField',
        text: 'docx.context.updateField',
        icon: 'reload',
        can: [takesText],
        run: ({ applyChange }) => applyChange({ type: 'field.update', fieldId }),
      },
      {
        id: 'references.unlinkField',
        text: 'docx.context.unlinkField',
        can: [takesText],
        run: ({ applyChange }) => applyChange({ type: 'field.unlink', fieldId }),
      },
    ],
  ]
}

/** To describe the work that a citation names first. */
function citedSource(editor: DocxEditorController, fieldId: string): WordCommand | undefined {
  // If the source isn't among the known ones, the result is undefined and the entry is left out of
  // the citation's group.
  const id = editor.citedSourceOf(fieldId)
  const source = editor.citationSources.value.find((one) => one.id === id)
  return (
    source && {
      id: 'references.editSource',
      text: 'docx.source.edit',
      run: ({ openSourceDialog }) => openSourceDialog(source),
    }
  )
}

/** For the contents list, index or other list that the caret stands in. */
function generatedListSection(editor: DocxEditorController): Section {
  const list = editor.activeGeneratedList.value
  if (!list) return []
  // The cast serves the type checker alone. Lists of another kind find no dialog here, so options
  // is undefined and their menu has no entry for it.
  const options = { tableOfContents: editor.openContentsDialog, index: editor.openIndexDialog }[list.kind as 'index']
  return [
    {
      id: 'references.updateList',
      text: 'docx.toc.updateThis',
      icon: 'reload',
      can: [takesText],
      run: ({ updateGeneratedLists }) => updateGeneratedLists([list]),
    },
    {
      id: 'references.updateNumbers',
      text: 'docx.toc.updatePages',
      can: [takesText],
      // The same call as above, but limited to the page numbers.
      run: ({ updateGeneratedLists }) => updateGeneratedLists([list], 'pageNumbers'),
    },
    options && { id: 'references.listOptions', text: 'docx.toc.options', icon: 'editor', run: () => options(list) },
    {
      id: 'references.removeList',
      text: 'common.delete',
      icon: 'trash',
      isDanger: true,
      can: [takesText],
      run: ({ removeGeneratedList }) => removeGeneratedList(list.id),
    },
  ]
}

/** For the diagram that is selected. */
const smartArtSection = (editor: DocxEditorController): Section =>
  editor.selectedSmartArt.value
    ? [
        {
          id: 'edit.diagramText',
          text: 'docx.smartArt.editText',
          icon: 'pane-text',
          // Opening the pane is a mere change of state; void keeps the assigned value from
          // becoming the command's result.
          run: ({ smartArtPaneOpen }) => void (smartArtPaneOpen.value = true),
        },
        {
          id: 'edit.resetDiagram',
          text: 'docx.smartArt.reset',
          icon: 'background-reset',
          can: [takesText],
          run: ({ changeSelectedSmartArt }) => changeSelectedSmartArt({ type: 'format.reset' }),
        },
        {
          id: 'edit.diagramToText',
          text: 'docx.smartArt.convertToText',
          icon: 'text-box',
          can: [takesText],
          run: ({ convertSelectedSmartArt }) => convertSelectedSmartArt('text'),
        },
        {
          id: 'edit.diagramToShapes',
          text: 'docx.smartArt.convertToShapes',
          icon: 'shape-gallery',
          can: [takesText],
          run: ({ convertSelectedSmartArt }) => convertSelectedSmartArt('shapes'),
        },
      ]
    : []

/** Room for text before and behind a block, where a control, list or object leaves none. */
const newParagraphs = (blockId: string): readonly WordCommand[] =>
  (['before', 'after'] as const).map((place) => ({
    id: `insert.paragraph-${place}`,
    text: place === 'before' ? 'docx.context.paragraphBefore' : 'docx.context.paragraphAfter',
    can: [takesText],
    run({ snapshot, applyChange }) {
      // The place is worked out when the command runs, from the snapshot of that moment. It also
      // names the property: for "before" the change carries before, for "after" it carries after.
      const { [place]: at } = paragraphPlacesAround(snapshot.value.document, blockId)
      applyChange({ type: 'paragraph.insert', [place]: at, outsideContentControl: true })
    },
  }))

/**
 * A caret or a selected object gets room around the block of its anchor. In a table contextItems
 * skips this section, because tableSection offers the same around the whole table.
 */
function paragraphSection(editor: DocxEditorController): Section {
  const { selection } = editor.snapshot.value
  const isText = (selection?.kind ?? 'text') === 'text'
  // Selected letters are the matter of the menu then, and not their paragraph.
  return !selection || (isText && !isCollapsed(selection)) ? [] : newParagraphs(selection.anchor.blockId)
}

function tableSection(editor: DocxEditorController): Section {
  const table = editor.selectedTable.value
  if (!table) return []
  return [
    {
      id: 'insert.cells',
      text: 'docx.tabs.insert',
      icon: 'row-add',
      // Paragraphs go before or after the table itself here, hence its id and not that of a block
      // in a cell.
      children: () => [Object.values(tableInsertions), newParagraphs(table.id)],
    },
    ALL['edit.deleteCells'],
    isTableRepairable(table) && {
      id: 'edit.repairTable',
      text: 'docx.table.repair',
      can: [takesText],
      run: ({ applyChange }) => applyChange({ type: 'table.repair', tableId: table.id }),
    },
    editor.canMergeCells.value && ALL['format.mergeCells'],
    editor.canSplitCell.value && ALL['format.splitCell'],
  ]
}

/** For a header or footer, with the table in it. It is edited as a document of its own. */
export function headerItems(
  editor: DocxEditorController,
  event: MouseEvent,
  { snapshot, write }: Pick<TextRegion, 'snapshot' | 'write'>,
): CommandItem[] {
  // These members take the place of the editor's own, so that the table commands read the region's
  // snapshot and send their changes to its write function.
  const own = {
    snapshot,
    applyChange: (command: DocxCommand) => write([command]),
    applyChanges: write,
    dispatchConfirmingUnmarked: (commands: readonly DocxCommand[]) => write(commands),
  }
  // The editor is the prototype: whatever isn't replaced is still found there, and the editor
  // itself stays unchanged.
  const region = Object.create(editor, Object.getOwnPropertyDescriptors(own)) as DocxEditorController
  const scope = effectScope(true)
  // The table state is made anew for the region, since the editor's own refers to the body.
  // Copying descriptors keeps getters as getters instead of reading them once.
  Object.defineProperties(region, Object.getOwnPropertyDescriptors(scope.run(() => useDocxTables(region))!))
  // A detached scope has no owner that would stop it. Without this line, the effects started in it
  // would outlive the menu and pile up with each press.
  scope.stop()
  const [first, ...others] = menuItems(region, [tableSection(region)])
  // The table's entries follow the others behind a separator, which the first of them carries.
  // Outside a table there is no first entry, and nothing is added.
  return [...textRegionItems(editor, event), ...(first ? [{ ...first, separatorBefore: true }, ...others] : [])]
}

/** A picture that hangs on an item isn't one. */
function listSections(editor: DocxEditorController): readonly Section[] {
  // The condition returns a text key when it fails, and that is truthy too, so it must be compared
  // with true.
  if (typedIn(editor).selection?.kind === 'object' || isInList(editor) !== true) return []
  // The design command is taken out of the group to stand in a section of its own below the rest.
  const { 'format.designList': design, ...others } = listCommands
  return [Object.values(others), [design]]
}

function textSection(editor: DocxEditorController): Section {
  const control = editor.selectedContentControl.value
  return [
    ALL['format.paragraph'],
    ALL['review.newComment'],
    control && {
      id: 'view.controlProperties',
      text: 'docx.contentControls.properties',
      icon: 'content-control',
      run: ({ selectContentControl }) => selectContentControl(control.id, true),
    },
    linkFor(editor),
  ]
}
