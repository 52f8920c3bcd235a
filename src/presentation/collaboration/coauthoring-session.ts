import {
  CoauthoringClient,
  type CoauthoringOptions,
  CoauthoringRefusedError,
  type CollaborationAdapter,
  refusalOf,
} from '@/core/collaboration'
import type { CellNow, EditorAction } from '../model'
import type { PptxKernelSession, PptxSessionChange } from '../session'
import { slideScope } from './change-scopes'
import type { ChooseCommentAuthor } from './created-ids'
import { type DeckTransaction, sharedDeck } from './shared-deck'

/** An edit that didn't get into a shared presentation. */
export class PptxCollaborationRefusedError extends CoauthoringRefusedError {
  override readonly name = 'PptxCollaborationRefusedError'
}

export interface DeckCoauthoringOptions extends CoauthoringOptions<PptxSessionChange, EditorAction> {
  /** Told of edits that were refused after they had been made. */
  readonly onRefused?: (error: PptxCollaborationRefusedError) => void
  /** Others have inserted or deleted rows and columns of tables, or own ones were taken back. */
  readonly onCellsMoved?: (cellNow: CellNow) => void
}

/** What a host may say of the comments that an edit adds. */
export interface DeckEditOptions {
  readonly commentMentions?: readonly object[]
  readonly commentSource?: string
}

/** An open presentation that several people work on. Edits of its session go this way until it ends. */
export class CoauthoringSession extends CoauthoringClient<EditorAction, PptxSessionChange> {
  constructor(
    session: PptxKernelSession,
    adapter: CollaborationAdapter<DeckTransaction>,
    options: DeckCoauthoringOptions = {},
  ) {
    if (session.coauthoring) throw new Error('This editor is already co-authoring')
    const authors = new Map<string, string>()
    const commentAuthor: ChooseCommentAuthor = (document, authorName, newId) => {
      const name = authorName ?? options.actorName ?? options.actorId ?? adapter.participantId
      const known =
        authors.get(name) ??
        Object.values(document.commentAuthors ?? {}).find((author) => author.name === name)?.id ??
        newId()
      authors.set(name, known)
      return known
    }
    let detach = () => {}
    const deck = sharedDeck(session, commentAuthor)
    const tellCellsMoved = () => deck.cellsMoved && options.onCellsMoved?.(deck.cellsMoved)
    super(deck, adapter, {
      ...options,
      onReplayed(actions) {
        tellCellsMoved()
        options.onReplayed?.(actions)
      },
      onWithdrawn() {
        tellCellsMoved()
        options.onWithdrawn?.()
      },
      onEnded(reason) {
        detach()
        options.onEnded?.(reason)
      },
    })
    detach = session.attachCollaboration({
      apply: (actions, { mentions }) => {
        const { result, rejection, done } = this.edit(actions, mentions && { commentMentions: mentions })
        if (rejection) throw refusalOf(rejection, PptxCollaborationRefusedError)
        void done.then((outcome) => {
          if (outcome.status === 'rejected') options.onRefused?.(new PptxCollaborationRefusedError(outcome))
        })
        return result
      },
      isTaken: (slideId) => this.holderOf([slideScope(slideId)]) !== undefined,
      isPreparing: () => this.isPreparing,
      tellRefused: () => this.tellRollbacks(),
      dispose: () => void this.leave(),
    })
  }

  override edit(actions: EditorAction | readonly EditorAction[], options: DeckEditOptions = {}) {
    const { commentMentions: mentions, commentSource } = options
    return super.edit('type' in actions ? [actions] : actions, {
      source: 'user',
      ...(mentions && { mentions }),
      ...(commentSource !== undefined && { commentSource }),
    })
  }
}
