/*
 * Brings together three sources of change tracking: a requirement set on the editor, the setting
 * in the document, and a personal setting in the markup options. The computed values read all
 * three, while document changes go through setDocumentTracking and personal ones through
 * setPersonal, which keeps the markup options and the controller in step. The document is written
 * first, and the personal setting follows only if that succeeded. The markup menu and its handler
 * share item ids, and settling picks revisions before it hands them to the editor.
 */
import type { TextIn, TextKey } from '@/ui/base'
import { computed, type ComputedRef, ref, type Ref } from 'vue'
import type { MenuItem } from '@/ui/menu'
import { isTrackingLocked, tracksChanges, type WordRevision } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import type { Decision } from './revisions'

/** Changes that are accepted or rejected together; or the one at the caret, after which the next is shown. */
export type ChangesToSettle = 'next' | 'this' | 'shown' | 'all' | 'allAndStop'

/** Switches tracking on and off, for everybody or for this person, and locks it. */
export interface DocxTracking {
  readonly trackingEnabled: ComputedRef<boolean>
  /** Tracking can't be switched off, and nothing can be decided, without the password. */
  readonly trackingLocked: ComputedRef<boolean>
  /** The text that says why tracking can't be switched, though the document can be changed. */
  readonly trackingFixedReason: ComputedRef<TextKey | undefined>
  readonly trackingLockOpen: Ref<boolean>
  readonly markupOptionsOpen: Ref<boolean>
  /** For whom changes are tracked, if they are. */
  readonly trackingScope: ComputedRef<'everyone' | 'mine' | undefined>
  readonly showMarkupItems: ComputedRef<MenuItem[]>
  toggleTrackChanges(): void
  trackChangesOf(scope: 'everyone' | 'mine'): void
  selectShowMarkupItem(id: string): void
  changesToSettle(which: ChangesToSettle): readonly WordRevision[]
  settleChanges(decision: Decision, which: ChangesToSettle): Promise<void>
}

type Balloons = 'balloons' | 'inline' | 'formatting'
/**
 * The first entry is both the stored option and the end of the menu id, as in "balloons:inline";
 * the second is the key of its label.
 */
const BALLOONS: readonly (readonly [id: Balloons, key: TextIn<'docx.trackChanges'>])[] = [
  ['balloons', 'balloonsRevisions'],
  ['inline', 'balloonsInline'],
  ['formatting', 'balloonsFormatting'],
]
/**
 * The first entry is both menu id and label key, the second the boolean option that it flips:
 * "comments" flips showComments.
 */
const SHOWN = [
  ['comments', 'showComments'],
  ['insertionsDeletions', 'showInsertionsDeletions'],
  ['formatting', 'showFormatting'],
] as const

export function useDocxTracking(editor: DocxEditorController): DocxTracking {
  const t = (key: TextIn<'docx.trackChanges'>, parameters?: Readonly<Record<string, unknown>>) =>
    editor.tr(`docx.trackChanges.${key}`, parameters)
  const markup = () => editor.revisionMarkup.value
  const isDocumentTracked = () => tracksChanges(editor.snapshot.value.document)
  const trackingLocked = computed(() => isTrackingLocked(editor.snapshot.value.document))
  const isMine = () => markup().trackingScope === 'mine'
  // The personal flag counts only while the scope is "mine"; one left on under another scope has
  // no effect.
  const trackingEnabled = computed(
    () => editor.isTrackingRequired.value || isDocumentTracked() || (isMine() && markup().personalTrackingEnabled),
  )
  const trackingLockOpen = ref(false)
  // The requirement is tested before the lock, so its hint wins when both hold. A read-only
  // surface gives no reason here, but isFixed still blocks switching.
  const trackingFixedReason = computed(() => {
    if (editor.isTrackingRequired.value) return 'docx.trackChanges.requiredHint'
    return trackingLocked.value ? 'docx.trackChanges.lock.lockedHint' : undefined
  })
  const isFixed = () => editor.readonlySurface.value || trackingFixedReason.value !== undefined

  // Outside the "mine" scope the controller gets undefined instead of a boolean, whatever the flag
  // says.
  const setPersonal = (isOn: boolean, trackingScope = markup().trackingScope) => {
    editor.revisionMarkup.value = { ...markup(), trackingScope, personalTrackingEnabled: isOn }
    editor.controller.setPersonalTracking(trackingScope === 'mine' ? isOn : undefined)
  }
  // Returns true without writing when the document is already in the wanted state, and false only
  // when the change was not applied. Callers rely on this to decide whether the personal setting
  // may follow.
  const setDocumentTracking = (enabled: boolean) =>
    enabled === isDocumentTracked() || editor.applyChange({ type: 'tracking.set', enabled }) !== undefined
  // What this person chose in an earlier document holds in this one.
  if (isMine()) editor.controller.setPersonalTracking(markup().personalTrackingEnabled)

  // A set drops duplicates but keeps the order of first appearance: revisions by A and B, then
  // comments by B and C, give A, B, C. A revision without an author counts under the empty name.
  const reviewers = computed(() => {
    const { revisions, comments } = editor.snapshot.value.document
    const authors = [
      ...revisions.map(({ author = '' }) => author),
      ...comments.flatMap(({ author, replies = [] }) => [author, ...replies.map((reply) => reply.author)]),
    ]
    return [...new Set(authors)]
  })

  // "this" gives at most one revision, and none when the selection touches no change. "all" and
  // "allAndStop" take every pending revision, not just the shown ones.
  function changesToSettle(which: ChangesToSettle): readonly WordRevision[] {
    if (which === 'this') return editor.revisionAtSelection.value ? [editor.revisionAtSelection.value] : []
    return which === 'next' || which === 'shown' ? editor.shownPendingRevisions.value : editor.pendingRevisions.value
  }

  return {
    trackingEnabled,
    trackingLocked,
    trackingFixedReason,
    trackingLockOpen,
    markupOptionsOpen: ref(false),
    trackingScope: computed(() => {
      // Required tracking counts as "everyone" even if the document's own setting is off. Past
      // this line only the personal setting can have switched tracking on.
      if (isDocumentTracked() || editor.isTrackingRequired.value) return 'everyone'
      return trackingEnabled.value ? 'mine' : undefined
    }),
    showMarkupItems: computed(() => {
      const options = markup()
      // Names are stored as hidden, not as shown, so a reviewer who turns up later starts out
      // checked.
      const { hiddenReviewers } = options
      return [
        ...SHOWN.map(([id, key]) => ({ id, label: t(id), checked: options[key] })),
        {
          id: 'balloons',
          label: t('balloons'),
          separatorBefore: true,
          children: BALLOONS.map(([id, key]) => ({
            id: `balloons:${id}`,
            label: t(key),
            checked: options.balloons === id,
          })),
        },
        {
          id: 'people',
          label: t('specificPeople'),
          children: reviewers.value.length
            ? [
                { id: 'people:*', label: t('allReviewers'), checked: hiddenReviewers.length === 0 },
                ...reviewers.value.map((author, index) => ({
                  id: `person:${author}`,
                  label: editor.reviewerName(author),
                  checked: !hiddenReviewers.includes(author),
                  separatorBefore: index === 0,
                })),
              ]
            : [{ id: 'people:none', label: t('noReviewers'), disabled: true }],
        },
        { id: 'options', label: t('options'), separatorBefore: true },
      ]
    }),
    changesToSettle,
    toggleTrackChanges() {
      if (isFixed()) return
      // Read before anything is written, since the writes below change trackingEnabled.
      const isOn = !trackingEnabled.value
      // In the "mine" scope the document's tracking is switched off in both directions, so that
      // the personal flag alone decides. If that change fails, the flag stays as it was.
      if (!isMine()) setDocumentTracking(isOn)
      else if (setDocumentTracking(false)) setPersonal(isOn)
    },
    trackChangesOf(scope) {
      // "everyone" turns document tracking on and the personal flag off; "mine" does the reverse.
      if (!isFixed() && setDocumentTracking(scope === 'everyone')) setPersonal(scope === 'mine', scope)
    },
    selectShowMarkupItem(id) {
      const options = markup()
      const write = (change: Partial<typeof options>) => (editor.revisionMarkup.value = { ...options, ...change })
      const shown = SHOWN.find(([name]) => name === id)
      const balloons = BALLOONS.find(([name]) => `balloons:${name}` === id)
      // Ids that match no branch, such as "people:none", change nothing. "people:*" works as a
      // switch: with one reviewer hidden it shows everybody, with none hidden it hides all the
      // current reviewers.
      if (id === 'options') editor.markupOptionsOpen.value = true
      else if (shown) write({ [shown[1]]: !options[shown[1]] })
      else if (balloons) write({ balloons: balloons[0] })
      else if (id === 'people:*') write({ hiddenReviewers: options.hiddenReviewers.length ? [] : reviewers.value })
      else if (id.startsWith('person:')) {
        // Cutting off the prefix, not splitting at the colon, keeps a name such as "A:B" whole.
        const author = id.slice('person:'.length)
        const others = options.hiddenReviewers.filter((name) => name !== author)
        // A shorter list means that the name was in it, so this click shows the reviewer again;
        // otherwise the name is added.
        const isHidden = others.length < options.hiddenReviewers.length
        write({ hiddenReviewers: isHidden ? others : [...others, author] })
      }
    },
    async settleChanges(decision, which) {
      // Passed on whole, because the editor both decides and moves; the list from changesToSettle
      // is not used here.
      if (which === 'next') return editor.decideAndMoveNext(decision)
      const changes = changesToSettle(which)
      if (which === 'this') {
        const [current] = changes
        return void (current && (await editor.decideRevisions(decision, [current.id])))
      }
      const ends = which === 'allAndStop'
      // Switching off the document's tracking goes along with the decisions in one call, and only
      // if it is on. Tracking that is merely personal leaves this list empty and is ended by
      // setPersonal below, once decideMany has succeeded.
      const stop = ends && isDocumentTracked() ? [{ type: 'tracking.set', enabled: false } as const] : []
      if ((await editor.decideMany(decision, changes, stop)) && ends) setPersonal(false)
    },
  }
}
