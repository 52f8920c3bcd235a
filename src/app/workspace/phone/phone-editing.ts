import { nextTick } from 'vue'
import { AppFailure } from '../../failure'
import { hasUnsentComments, sendComments } from '../closing'
import { surfaceOf } from '../document-surface'
import type { DocumentTab } from '../document-tab'
import { flushDrafts } from '../kept/draft-keeping'
import { placeCaretAtEnd, wordMobileApi } from './word-phone'
import { activeTab, isEditable, reportError, showPanel, type Workspace, workOf } from '../workspace'

/** What an editor may say before it is written in, and after. */
interface EditingGate {
  /** A question to the person, such as that signatures will be lost. */
  getEditWarning?(): string | undefined
  /** Gives a file name when the changes will go into a new draft instead of the file. */
  prepareEditing?(): Promise<string | undefined> | string | undefined
  /** Ends a change that is still being made: a document that is only read would refuse it. False when it can't end yet. */
  settleEditing?(): unknown
}

interface EditingStart {
  /** Puts the caret into the text, which brings up the keyboard. */
  readonly focusText?: boolean
  /** Where in a Markdown source; offsets in UTF-16 units. */
  readonly markdownSelection?: { readonly start: number; readonly end: number } | undefined
}

/** Switches a document on a phone from reading to editing, if wanted with the caret in its text. */
export async function enterEditing(
  workspace: Workspace,
  tab = activeTab(workspace),
  options: EditingStart = {},
): Promise<void> {
  const { state } = workspace
  if (!tab || !state.phone || tab.id !== state.activeId || !isEditable(workspace, tab)) return
  const gate = (workOf(workspace, tab).exposed ?? {}) as EditingGate
  try {
    const warning = gate.getEditWarning?.()
    if (warning && !(await workspace.dialogs.confirm(warning))) return
    const draftName = await gate.prepareEditing?.()
    if (typeof draftName === 'string') {
      tab.fileName = draftName
      tab.sourceRef = tab.sourceRef && { ...tab.sourceRef, writable: false }
      tab.isDraft = true
    }
  } catch (error) {
    reportError(workspace, error)
    return
  }
  tab.mobileMode = 'editing'
  closePhonePanels(workspace)
  await nextTick()
  await nextFrame()
  if (options.focusText && tab.id === state.activeId) focusText(workspace, tab, options.markdownSelection)
}

/** Ends a change that is still being made. False when the document refuses it, and says why. */
export const settleEditing = async (workspace: Workspace, tab: DocumentTab): Promise<boolean> =>
  (await (workOf(workspace, tab).exposed as EditingGate | undefined)?.settleEditing?.()) !== false

export async function finishEditing(workspace: Workspace, tab: DocumentTab): Promise<void> {
  closePhonePanels(workspace)
  if (!(await settleEditing(workspace, tab))) return
  await sendComments(workspace, tab)
  // Their fields may be behind a panel that was closed, or the document refuses them.
  if (hasUnsentComments(workspace, tab)) workspace.state.message = { key: 'close.unsentComment' }
  await flushDrafts(workspace)
  tab.mobileMode = 'reading'
}

export function closePhonePanels(workspace: Workspace): void {
  for (const panel of ['ribbon', 'find', 'more', 'textFormat'] as const) showPanel(workspace, panel, false)
}

function focusText(workspace: Workspace, tab: DocumentTab, selection: EditingStart['markdownSelection']): void {
  const word = tab.format === 'docx' ? wordMobileApi(workspace) : undefined
  if (word) {
    if (!word.getSelection()) placeCaretAtEnd(workspace, word)
    word.focus()
    return
  }
  const editor = workOf(workspace, tab).exposed as { setSelection?(range: object): void; focus?(): void } | undefined
  if (selection && editor?.focus) {
    editor.setSelection?.(selection)
    // A field that gets the focus from elsewhere may take the caret to its start.
    editor.focus()
    return
  }
  surfaceOf(tab)?.querySelector<HTMLElement>('[contenteditable="true"], textarea')?.focus()
}

const searchFields = [
  '.qrn-kit-ui-search-box__input',
  '.qrn-kit-ui-search-box__compact-trigger',
  ...['aria-label', 'title'].flatMap((name) => ['Search', '搜索', '查找'].map((word) => `[${name}*="${word}"]`)),
]

/** Opens the editor's own find, or closes it. */
export async function openFind(workspace: Workspace): Promise<void> {
  const tab = activeTab(workspace)
  if (!tab) return
  workspace.state.message = undefined
  const editor = workOf(workspace, tab).exposed as { openSearch?: () => unknown } | undefined
  // A sheet that closes gives the keyboard back first.
  const untilClosed = async () => {
    await nextTick()
    await nextFrame()
    await nextFrame()
  }
  if (editor?.openSearch) {
    closePhonePanels(workspace)
    await untilClosed()
    return void editor.openSearch()
  }
  if (workspace.state.panels.has('find')) return showPanel(workspace, 'find', false)
  closePhonePanels(workspace)
  showPanel(workspace, 'find', true)
  await untilClosed()
  const surface = surfaceOf(tab)
  const fields = searchFields.flatMap((selector) => [...(surface?.querySelectorAll<HTMLElement>(selector) ?? [])])
  const field = fields.find((found) => found.offsetParent !== null)
  if (field) return field.click()
  showPanel(workspace, 'find', false)
  reportError(workspace, new AppFailure('phone.noFind'))
}

/** What was searched for stays marked no longer than the search is seen. */
export function clearFind(surface: Element | null): void {
  const field = surface?.querySelector<HTMLInputElement>('input.qrn-kit-ui-search-box__input')
  if (!field?.value) return
  field.value = ''
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Shows the editor's commands as a sheet above the toolbar: those that insert, or those for what is selected. */
export async function openMobileRibbon(workspace: Workspace, purpose: 'format' | 'insert'): Promise<void> {
  const tab = activeTab(workspace)
  const surface = tab && surfaceOf(tab)
  if (!tab || !surface || tab.mobileMode !== 'editing') return
  if (surface.contains(document.activeElement)) (document.activeElement as HTMLElement).blur()
  closePhonePanels(workspace)
  showPanel(workspace, 'ribbon', true)
  await nextTick()
  // Word's commands work where the caret is.
  const word = tab.format === 'docx' ? wordMobileApi(workspace) : undefined
  if (word && !word.getSelection()) placeCaretAtEnd(workspace, word)
  const shown = surface.querySelector('[data-ribbon-tab][aria-selected="true"]')
  // A selected picture or table has commands of its own.
  if (purpose === 'format' && shown?.hasAttribute('data-ribbon-context')) return
  const wanted = surface.querySelector<HTMLElement>(`[data-ribbon-tab="${purpose === 'format' ? 'home' : 'insert'}"]`)
  if (wanted && wanted !== shown) wanted.click()
}

const STAGE = '[data-workspace-region="stage"]'
const PANEL = '[data-workspace-region$="dock"]'
const SEARCH_BOX = '.qrn-kit-ui-search-box'

/**
 * The commands leave when somebody taps a text to write there, or has inserted what is written in, also when that is a
 * comment in its panel: its keyboard takes their room. Gives the undo.
 */
export function makeRoomForTyping(workspace: Workspace): () => void {
  const ended = new AbortController()
  const takesText = (field: unknown): field is HTMLElement =>
    field instanceof HTMLElement &&
    field.inputMode !== 'none' &&
    (field.isContentEditable || field.matches('input, textarea')) &&
    field.closest(`${STAGE}, ${PANEL}`) !== null
  const leave = () => {
    if (workspace.state.phone && workspace.state.panels.has('ribbon')) showPanel(workspace, 'ribbon', false)
  }
  /** Commands that give the caret back to it may be followed by others. */
  let last: HTMLElement | undefined
  const hear = ({ target }: FocusEvent) => {
    if (!takesText(target)) return
    if (target.closest(PANEL)) leave()
    if (target === last) return
    last = target
    const tab = activeTab(workspace)
    if (tab && surfaceOf(tab)?.querySelector('[data-ribbon-tab="insert"][aria-selected="true"]')) leave()
  }
  /** The bar of a search that was closed has nothing left to say. */
  const leaveFind = async (box: HTMLElement) => {
    await nextFrame()
    await nextFrame()
    if (!box.dataset.open && !box.querySelector('input')?.value) showPanel(workspace, 'find', false)
  }
  const tap = (event: MouseEvent) => {
    const { target } = event
    // The button that closes it is gone by now.
    const box = event.composedPath().find((node) => node instanceof HTMLElement && node.matches(SEARCH_BOX))
    if (box && workspace.state.phone && workspace.state.panels.has('find')) void leaveFind(box as HTMLElement)
    if (target instanceof Element && target.closest(STAGE) && takesText(document.activeElement)) leave()
  }
  document.addEventListener('focusin', hear, { signal: ended.signal })
  document.addEventListener('click', tap, { signal: ended.signal })
  return () => ended.abort()
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

const KEYBOARD_INSET = '--harmony-mobile-ime-inset'
const LITTLE_ROOM = 'data-little-room'
/** Browser bars and small gaps are no keyboard. */
const LOWEST_KEYBOARD = 96

/** How much of the page's foot the soft keyboard covers, in pixels. */
export function keyboardInset(layoutHeight: number, visibleBottom: number): number {
  const inset = Math.max(0, Math.round(layoutHeight - visibleBottom))
  return inset < LOWEST_KEYBOARD ? 0 : inset
}

/** Lower than that, the tools around a document would leave it nothing. Tablets have a ribbon. */
const LOW_WINDOW = { phone: 300, tablet: 450 }

/**
 * Keeps the document clear of the soft keyboard, by a custom property on the page's root; an attribute there tells that
 * hardly any height is left to write in. Gives the undo.
 */
export function followKeyboard(workspace: Workspace): () => void {
  const root = document.documentElement
  const { visualViewport } = window
  let frame = 0
  const update = () => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      const focused = document.activeElement
      const isWriting =
        focused instanceof HTMLElement && (focused.isContentEditable || focused.matches('input, textarea'))
      const { phone } = workspace.state
      const hasKeyboard = phone || matchMedia('(pointer: coarse)').matches
      // A page that is enlarged by the browser is seen in part, too.
      const applies = hasKeyboard && !!activeTab(workspace) && isWriting && (visualViewport?.scale ?? 2) < 1.05
      const height = Math.max(window.innerHeight, root.clientHeight)
      const inset = applies ? keyboardInset(height, visualViewport!.offsetTop + visualViewport!.height) : 0
      root.style.setProperty(KEYBOARD_INSET, `${inset}px`)
      root.toggleAttribute(LITTLE_ROOM, applies && height - inset < LOW_WINDOW[phone ? 'phone' : 'tablet'])
    })
  }
  const sources: readonly (readonly [EventTarget | null, string])[] = [
    [visualViewport, 'resize'],
    [visualViewport, 'scroll'],
    [window, 'resize'],
    [window, 'quarnel-editor-keep-ime'],
    [document, 'focusin'],
    [document, 'focusout'],
  ]
  for (const [target, type] of sources) target?.addEventListener(type, update)
  return () => {
    cancelAnimationFrame(frame)
    for (const [target, type] of sources) target?.removeEventListener(type, update)
    root.style.removeProperty(KEYBOARD_INSET)
    root.removeAttribute(LITTLE_ROOM)
  }
}
