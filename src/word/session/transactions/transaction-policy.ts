/*
 * Decides whether commands may run on the present document, and under which name, time and
 * tracking they are recorded. `checkAccess` throws on a stale revision, read-only mode or
 * protection, and `preparePolicy` then derives the policy from the options and the session. Where
 * protection leaves only forms open, the later functions find out whether a command touches
 * nothing but answers, for text boxes and headers by comparing the labels before and after.
 * Nothing here writes to the session state; a refusal is a thrown error or a false result.
 */
import { typedAt } from '@/core/host'
import { isValidXml10String } from '@/ooxml'
import {
  commandRow,
  controlAt,
  createParagraph,
  type DocxCommand,
  findInlineNode,
  formTextAt,
  hasLockedContents,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  headerFooterVariant,
  type InlineNode,
  isTrackingLocked,
  isTypedIn,
  mapInlineNodes,
  mapParagraphs,
  openTextAt,
  stableStringify,
  type TextRange,
  type WordBlock,
  type WordDocument,
  WordEditorError,
  type WordPosition,
} from '@/word/model'
import { docxReplayProtocols } from '../collaboration/replay-protocols'
import type { TransactionOptions, TransactionSource } from '../model'
import type { EditingState } from '../state'

/** Under whose name a transaction runs, and how it is recorded. */
export interface PreparedPolicy {
  readonly source: TransactionSource
  readonly actorId: string
  readonly actorName?: string
  /**
   * Milliseconds since 1970, checked to be finite. `execute` derives the ISO date from the same
   * value.
   */
  readonly timestamp: number
  /** Records no tracked changes. */
  readonly untracked: boolean
  /** Protection insists that every edit is tracked. */
  readonly isTrackingLocked: boolean
}

const changesDocument = ({ type }: DocxCommand) => type !== 'selection.set'

/** Refuses what was planned against another revision, or what neither mode nor protection allow. */
export function checkAccess(
  { document, mode, writeGuard }: EditingState,
  commands: readonly DocxCommand[],
  { baseRevision }: TransactionOptions,
  isRemote: boolean,
): void {
  // Null and undefined both mean that the caller names no revision. Remote transactions are held
  // to this check too, since it stands before their early return.
  if (baseRevision !== undefined && baseRevision !== null && baseRevision !== document.revision) {
    throw new WordEditorError('RevisionConflict', 'The document changed after the caller read it.', {
      expected: baseRevision,
      actual: document.revision,
    })
  }
  if (isRemote) return
  const { resolvedTocPages } = docxReplayProtocols
  // Without a write guard the required version is assumed, so the comparison below can't refuse
  // anything.
  const spoken = writeGuard?.replayProtocol ?? resolvedTocPages
  if (spoken < resolvedTocPages && commands.some((command) => 'resolvedPages' in command)) {
    const message = `Sharing resolved TOC page labels requires docx-replay:${resolvedTocPages}.`
    throw new WordEditorError('NotSupported', message)
  }
  // Moving the selection stays possible in read-only mode.
  if (mode === 'readonly' && commands.some(changesDocument)) {
    throw new WordEditorError('ReadOnly', 'The Word editor is read-only.')
  }
  checkProtection(document, commands)
}

/** Refuses what the protection of the document doesn't allow, or another one that came into force since. */
export function checkProtection(
  document: WordDocument,
  commands: readonly DocxCommand[],
  protection = document.documentProtection,
): void {
  // One refused command stops the whole transaction, and the first one found is named in the
  // error.
  const refused = commands.find((command) => !commandAllowedByProtection(document, command, protection))
  if (!refused) return
  const message = `Document protection (${protection?.mode}) blocks ${refused.type}.`
  throw new WordEditorError('ReadOnly', message, { commandType: refused.type })
}

/** Refuses changes without a mark where each one has to be tracked. */
export function checkUntracked({ document, reviewPolicy }: Pick<EditingState, 'document' | 'reviewPolicy'>): void {
  // If both apply, protection is reported before the review policy. With neither, the function
  // returns and the change may go without a mark.
  if (isTrackingLocked(document)) {
    const message = 'Document protection (trackedChanges) records every edit; an untracked transaction is blocked.'
    throw new WordEditorError('ReadOnly', message, { untracked: true })
  }
  if (reviewPolicy) {
    const message = 'Controlled review records every edit as a tracked change; an untracked transaction is refused.'
    throw new WordEditorError('PermissionDenied', message, { reason: 'untracked' })
  }
}

export function preparePolicy(
  { document, actorId: defaultActor, actorName: defaultName, trackChangesScope, reviewPolicy }: EditingState,
  commands: readonly DocxCommand[],
  options: TransactionOptions,
  isRemote: boolean,
): PreparedPolicy {
  const { source = 'user', timestamp = source === 'user' ? typedAt() : Date.now() } = options
  checkOptionText(options.actorId, 'actorId')
  if (typeof timestamp !== 'number' || !Number.isFinite(timestamp)) {
    throw new WordEditorError('InvalidArgument', 'Transaction timestamp must be a finite number.')
  }
  checkOptionText(options.actorName, 'actorName')
  checkOptionText(options.actorInitials, 'actorInitials')
  const actorId = options.actorId || (source === 'ai' ? 'AI Assistant' : defaultActor)
  // The session's name goes only with the session's actor; otherwise another actor would be
  // recorded under this person's name. A name of mere blanks is trimmed away and counts as none.
  const actorName = options.actorName?.trim() || (actorId === defaultActor ? defaultName : undefined)
  const isLocked = isTrackingLocked(document)
  const asksUntracked = options.untracked === true
  if (!isRemote && asksUntracked && commands.some(changesDocument)) checkUntracked({ document, reviewPolicy })
  // With tracking scoped to the user and off in the document, what an assistant writes is recorded
  // untracked. Remote transactions don't get this from their source.
  const isFreeAssistant = !isRemote && !document.trackChanges && trackChangesScope === 'user' && source === 'ai'
  // A lock overrides both reasons for `untracked`. A remote transaction that asks for it in a
  // locked document isn't refused above, but its policy still says false.
  return {
    source,
    actorId,
    ...(actorName && { actorName }),
    timestamp,
    untracked: !isLocked && (asksUntracked || isFreeAssistant),
    isTrackingLocked: isLocked,
  }
}

function checkOptionText(value: unknown, name: string): void {
  if (value === undefined || (typeof value === 'string' && isValidXml10String(value))) return
  throw new WordEditorError('InvalidArgument', `Transaction ${name} must be an XML 1.0-compatible string.`)
}

export function commandAllowedByProtection(
  document: WordDocument,
  command: DocxCommand,
  protection = document.documentProtection,
): boolean {
  const { type } = command
  const row = commandRow(command)
  // Protection that isn't enforced lets everything through, and some commands are marked in their
  // row as allowed in every mode.
  if (!protection?.enforcement || protection.mode === 'none' || row.protection === 'always') return true
  switch (protection.mode) {
    case 'comments':
      // The one command excluded here shares the prefix but replaces content of the document.
      return type.startsWith('comment.') && type !== 'comment.replaceAnchoredContent'
    case 'trackedChanges':
      // Tracking may be switched on under this protection, but not off.
      if (command.type === 'tracking.set') return command.enabled === true
      if (command.type === 'document.restore') return command.plan.expectedBodyIds === undefined
      // Edits pass here because they will be tracked; `executionIntents` refuses those that
      // wouldn't be.
      return row.protection !== 'structure'
    case 'forms':
      return isFormInput(document, command)
    default:
      // A mode that isn't named above refuses, so an unknown protection closes the document rather
      // than opening it.
      return false
  }
}

/**
 * A command that gives one of these changes the box itself and not just its answer.
 */
const BOX_DESIGN = ['defaultChecked', 'sizeHalfPoints', 'enabled', 'checkedSymbol', 'uncheckedSymbol'] as const

function isFormInput(document: WordDocument, command: DocxCommand): boolean {
  if (command.type === 'contentControl.data.set') return true
  if (command.type === 'drawing.element.update') return fillsTextBox(document, command)
  if (command.type === 'headerFooter.set') return fillsHeader(document, command)
  if (command.type === 'checkBox.update' && command.target.kind !== 'symbol') {
    return BOX_DESIGN.every((key) => command[key] === undefined)
  }
  const blockIds = commandRow(command).fills?.(command) ?? []
  // A command whose row names no blocks to fill is refused. Without this line the `every` at the
  // end would accept the empty list.
  if (blockIds.length === 0) return false
  const place = placeOf(command)
  // Beside a field stands its label, often in the same paragraph: that isn't for filling in.
  if (place) {
    const control = controlAt(document, place)
    // Outside a content control the place must lie in form text or open text.
    if (!control) return (formTextAt(document, place) ?? openTextAt(document, place)) !== undefined
    // A letter would take the place of the picture that Tab has selected.
    if (control.checkBox || control.type === 'picture') return false
    // What is typed beside a list of choices within the text would come into the label.
    return control.inlineNodeId === undefined ? !hasLockedContents(control) : isTypedIn(control)
  }
  // Each block needs an unlocked control around it: if a command fills two blocks and only one is
  // covered, it is refused.
  return blockIds.every((id) =>
    document.contentControls.some((control) => control.blockIds?.includes(id) && !hasLockedContents(control)),
  )
}

const BOX_TEXT: readonly string[] = ['text', 'textBlocks', 'textFit']

/** Whether a text box only gets other answers: what stands beside its fields is as it was. */
function fillsTextBox(
  document: WordDocument,
  { drawingId, elementId, changes, contentControls: made }: DocxCommand<'drawing.element.update'>,
): boolean {
  const drawing = findInlineNode(document, drawingId)?.node
  const elements = drawing?.type === 'inlineDrawing' ? drawing.elements : []
  const { textBlocks } = elements.find(({ id }) => id === elementId) ?? {}
  const next = changes.textBlocks as readonly WordBlock[] | undefined
  // New content controls, a missing old or new text, or a key that isn't about the text refuse the
  // update before any labels are compared.
  if (made || !textBlocks || !next || !Object.keys(changes).every((key) => BOX_TEXT.includes(key))) return false
  const labels = labelsIn(document)
  return labels(textBlocks) === labels(next)
}

/** What stands beside the fields of some text, which only tells them by their names. */
function labelsIn(document: WordDocument): (blocks: readonly WordBlock[]) => string {
  // The open controls are collected once, from the document before the command. Both texts are
  // measured by them, so a control can't become open through the new text.
  const open = document.contentControls.filter((control) => !hasLockedContents(control))
  const isOpen = (node: InlineNode) =>
    node.type === 'field'
      ? node.formField !== undefined
      : node.type === 'inlineGroup' && open.some(({ id }) => id === node.contentControlId)
  const lines = new Set(open.flatMap(({ inlineNodeId, blockIds = [] }) => (inlineNodeId ? [] : blockIds)))
  return (blocks) => {
    // An open field shrinks to its id. Changing "Ann" to "Bob" in it leaves the result equal, but
    // changing the label beside it, or removing the field, doesn't.
    const shown = mapInlineNodes(blocks, (node) => (isOpen(node) ? ({ id: node.id } as InlineNode) : node))
    // Paragraphs that are themselves inside an open control lose their content but keep their
    // properties, so a change of formatting on the paragraph still shows.
    return stableStringify(mapParagraphs(shown, (line) => (lines.has(line.id) ? { ...line, children: [] } : line)))
  }
}

/** The same for a header or footer. */
function fillsHeader(document: WordDocument, command: DocxCommand<'headerFooter.set'>): boolean {
  // `more` gathers whatever else the command carries, and the test below refuses it if anything is
  // left. The type is taken out so that it doesn't count.
  const { type: _, sectionId, kind, variant = 'default', content: next, ...more } = command
  const section = document.sections.find(({ id }) => id === sectionId)
  const { content } = headerFooterVariant(section?.[kind], variant)
  if (!content || !next || Object.keys(more).length > 0) return false
  const labels = labelsIn(document)
  const open = new Set(document.contentControls.flatMap((one) => (hasLockedContents(one) ? [] : [one.id])))
  const wordsOf = (run: HeaderFooterRun): string => {
    if (run.type === 'object') return labels([{ ...createParagraph(''), children: [run.node] }])
    if (run.type === 'field') return `\n${run.fieldType}\n`
    return run.type === 'tab' ? '\t' : run.text
  }
  const labelsOf = ({ runs, table, controls = [] }: HeaderFooterMarkup): string => {
    // An open control around the whole paragraph makes all of its text an answer, so nothing is
    // left to compare.
    if (controls.some((id) => open.has(id))) return ''
    if (table) return labels([table])
    return runs.reduce((text, run) => {
      const field = run.controls?.find((id) => open.has(id))
      if (field === undefined) return text + wordsOf(run)
      // Neighbouring runs of one field leave a single mark. "Name: " followed by two runs in
      // control 7 gives "Name: \n7\n", the same as with one run, so an answer may be split into
      // runs differently.
      return text.endsWith(`\n${field}\n`) ? text : `${text}\n${field}\n`
    }, '')
  }
  // The lists are compared as a whole, so adding or removing a paragraph is refused as well.
  return stableStringify(content.map(labelsOf)) === stableStringify(next.map(labelsOf))
}

/** Where a command changes the text. What is typed is formatted behind its insertion, where the field doesn't reach yet. */
function placeOf(command: DocxCommand): TextRange | undefined {
  const { at, range } = command as { readonly at?: WordPosition; readonly range?: TextRange }
  if (at) return { anchor: at, focus: at }
  // Formatting offsets 5 to 9 is checked at 5 alone. Other commands keep their full range, so both
  // ends are looked at.
  return range && command.type === 'text.format' ? { anchor: range.anchor, focus: range.anchor } : range
}
