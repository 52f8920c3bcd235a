import { isLoaded, isWritable, type WordCondition, wordCommands } from './conditions'
import { panel } from './view'

const canSwitchTracking: WordCondition = ({ trackingFixedReason }) => trackingFixedReason.value ?? true

export const reviewCommands = wordCommands({
  'review.editor': {
    ...panel('issues', 'docx.commands.editor', 'accessibility'),
    keywords: 'spelling, grammar, accessibility',
  },
  'review.revisions': {
    ...panel('revisions', 'docx.commands.revisions', 'track-changes'),
    keywords: 'changes, revision, markup',
  },
  'review.trackChanges': {
    text: 'docx.commands.trackChanges',
    keywords: 'tracking, revision',
    icon: 'track-changes',
    keys: ['Ctrl+Shift+E'],
    can: [isLoaded, isWritable, canSwitchTracking],
    isOn: ({ trackingEnabled }) => trackingEnabled.value,
    run: ({ toggleTrackChanges }) => toggleTrackChanges(),
  },
  'review.protect': {
    text: 'docx.info.protect',
    fullText: 'docx.commands.protect',
    keywords: 'password, read-only, restrict',
    icon: 'lock',
    can: [isLoaded],
    run: ({ documentInfoTab }) => void (documentInfoTab.value = 'protection'),
  },
  'review.newComment': {
    text: 'docx.comments.new',
    icon: 'comment-add',
    keys: ['Ctrl+Alt+M'],
    can: [isLoaded, isWritable, ({ commentTarget }) => commentTarget.value !== undefined || 'docx.cannot.noSelection'],
    isUnlisted: true,
    run: ({ openNewCommentComposer }) => openNewCommentComposer(),
  },
})
