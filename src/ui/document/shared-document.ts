import { computed, type ComputedRef, onBeforeUnmount, onMounted, type ShallowRef, shallowRef, watch } from 'vue'
import {
  type CoauthoringRefusedError,
  type EndReason,
  isKeptOut,
  type ParticipantPresence,
  type Rejection,
} from '@/core/collaboration'
import { failureText, until, useEditorI18n } from '@/ui/base'
import { provideCommentDrafts, providePresentColors } from '@/ui/canvas'
import { presenceColor, type PresenceParticipant, withDistinctColors } from '@/ui/tools'
import type { DocumentFrameState } from './document-frame'
import { asError } from './open-document'
import { quotedTogether, tellingTogether } from './lost-words'
import { documentTexts } from './texts'
import type { TypedTexts } from './typed-texts'

/** What hosts hear of a document that they share. */
export interface SharingEvents<Place> {
  /** Where this person is at work, for others to see. Told at once, and whenever it changes. */
  onSelection?(place: Place | undefined): void
  /** An edit was taken out again after it had been made. */
  onRefused?(error: CoauthoringRefusedError): void
  onParticipants?(participants: readonly ParticipantPresence[], own?: ParticipantPresence): void
  /** A stored version has all that this document has. */
  onStored?(): void
  onError?(error: unknown, message?: unknown): void
  /** The service has ended the session, and what it doesn't have is about to be taken out of the document. */
  onUnshared?(): Promise<unknown>
  onEnded?(reason: EndReason): void
}

interface Sharing {
  readonly ended: boolean
  /** Names the latest edit that was made here. */
  readonly latestEdit: string | undefined
  readonly delayedEdit?: Promise<{ readonly status: string }>
  leave(): Promise<void>
}

export interface SharedDocumentPorts<Place> {
  readonly frame: () => DocumentFrameState
  /** Where this person is at work; nothing in formats whose sessions tell it themselves. */
  readonly place?: () => Place | undefined
  readonly onPlace?: (place: Place | undefined) => void
  readonly hasComment: (id: string) => boolean
  /** Tells the person of an edit that was taken out again. A notice does unless given. */
  readonly onRefused?: (error: Error) => void
}

/** The open document as several people work on it. */
export interface SharedDocument<Session extends Sharing, Participant extends ParticipantPresence, Place> {
  /** Nothing while it isn't shared. */
  readonly session: Readonly<ShallowRef<Session | undefined>>
  /** The others. */
  readonly participants: ShallowRef<readonly Participant[]>
  /** This person, as the service knows them. */
  readonly own: Readonly<ShallowRef<ParticipantPresence | undefined>>
  /** The same as avatars show them. */
  readonly people: ComputedRef<readonly PresenceParticipant[]>
  /** By name, of this person, too. */
  readonly colors: ComputedRef<ReadonlyMap<string, string>>
  /** Shares it by what `connect` makes, which gets the host's options with what the editor wants to hear. */
  share<Options extends SharingEvents<Place>>(
    options: Options,
    connect: (options: Options) => Session | Promise<Session>,
  ): Promise<Session>
  /** To be told of every edit that was taken out again: comments go back to where they were written. */
  takeBackComment(transactionId: string): void
  /** The same for editors with texts that wait until others pause: nobody has to be told of those. */
  takeBack(transactionId: string, outcome: Rejection, texts: Pick<TypedTexts<never>, 'takeBack'>): void
  /** Tells the person which words have no place any more. */
  tellGone(typed: { readonly to: string }): void
}

export function useSharedDocument<
  Session extends Sharing,
  Participant extends ParticipantPresence = ParticipantPresence,
  Place = never,
>(ports: SharedDocumentPorts<Place>): SharedDocument<Session, Participant, Place> {
  const session: ShallowRef<Session | undefined> = shallowRef()
  const participants: ShallowRef<readonly Participant[]> = shallowRef([])
  const own: ShallowRef<ParticipantPresence | undefined> = shallowRef()
  const colors = computed(() => {
    const all = own.value ? [...participants.value, own.value] : participants.value
    return new Map(all.map((one) => [one.displayName || one.participantId, presenceColor(one)]))
  })
  providePresentColors(colors)
  const i18n = useEditorI18n(documentTexts)
  const comments = provideCommentDrafts(
    () => session.value,
    () => {
      const { kept, notifyHost } = ports.frame()
      kept.commented()
      notifyHost()
    },
    ports.hasComment,
  )
  let onSelection: SharingEvents<Place>['onSelection']
  const tellGone = tellingTogether<string>((texts) =>
    ports.frame().tell(i18n.value.t('document.typingGone', { text: quotedTogether(texts) }), 'danger'),
  )
  /** What was refused and comes in again by itself. */
  const postponed = new WeakSet<Rejection>()
  /** The revision up to which others have the document, too; nothing for kept work. */
  let common: number | undefined

  async function share<Options extends SharingEvents<Place>>(
    options: Options,
    connect: (options: Options) => Session | Promise<Session>,
  ): Promise<Session> {
    if (session.value && !session.value.ended) throw new Error('This editor is already co-authoring')
    const frame = ports.frame()
    await until(() => !frame.document.loading.value)
    // Nobody else would ever get those, and what comes from others would go into the wrong places.
    if (frame.files.isDirty.value && frame.revision() !== common) {
      throw new Error('Connect collaboration before editing the loaded base document')
    }
    let joined: Session | undefined
    let hasCopy = false
    const heard: SharingEvents<Place> = {
      onRefused(error) {
        // By then it is known what was typed.
        queueMicrotask(() => {
          if (postponed.has(error.rejection)) return
          if (ports.onRefused) ports.onRefused(error)
          else frame.tell(failureText(frame.i18n.value, error, frame.format))
        })
        options.onRefused?.(error)
      },
      onParticipants(list, self) {
        // Everybody sees the same colours.
        const all = withDistinctColors(self ? [...list, self] : list)
        const others: readonly ParticipantPresence[] = all.slice(0, list.length)
        participants.value = others as readonly Participant[]
        own.value = self && all.at(-1)
        options.onParticipants?.(list, self)
      },
      onStored() {
        frame.stored()
        options.onStored?.()
      },
      onError(error, message) {
        frame.emit('error', asError(error))
        options.onError?.(error, message)
      },
      async onUnshared() {
        hasCopy = await frame.kept.openCopy()
        await options.onUnshared?.()
      },
      onEnded(reason) {
        if (session.value === joined) {
          session.value = undefined
          frame.kept.noteSharing(undefined)
          common = frame.revision()
          participants.value = []
          own.value = undefined
          onSelection = undefined
          if (reason !== 'left') frame.tell(i18n.value.t(hasCopy ? 'document.notSharedCopy' : 'document.notShared'))
        }
        options.onEnded?.(reason)
      },
    }
    joined = await connect({ ...options, ...heard })
    if (joined.ended) return joined
    session.value = joined
    frame.kept.noteSharing(() => frame.tell(i18n.value.t('document.notShared')))
    if (ports.place) {
      ;({ onSelection } = options)
      onSelection?.(ports.place())
    }
    return joined
  }

  if (ports.place) {
    const place = computed(ports.place)
    // The same place may come as a new record.
    const written = computed(() => JSON.stringify(place.value))
    watch(written, () => {
      ports.onPlace?.(place.value)
      onSelection?.(place.value)
    })
  }
  onMounted(() => {
    const { document, kept, revision, unsentComments } = ports.frame()
    unsentComments.value = comments.unsent
    kept.noteComments({
      written: comments.written,
      restore(drafts) {
        comments.restore(drafts)
        const text = quotedTogether(drafts.map(({ content }) => content.text))
        ports.frame().tell(i18n.value.t('document.commentKept', { text }), 'info')
      },
    })
    watch(document.loading, comments.forget)
    const noteOpened = () => (common = kept.isOpeningSnapshot() ? undefined : revision())
    watch(document.loading, (isLoading) => isLoading || noteOpened(), { flush: 'sync', immediate: true })
  })
  // Before the document is closed.
  onBeforeUnmount(() => void session.value?.leave())

  return {
    session,
    participants,
    own,
    people: computed(() =>
      participants.value.map((one) => ({ ...one, displayName: one.displayName || one.participantId })),
    ),
    colors,
    share,
    takeBackComment: comments.takeBack,
    takeBack(transactionId, outcome, texts) {
      comments.takeBack(transactionId)
      if (isKeptOut(outcome) && texts.takeBack(transactionId)) postponed.add(outcome)
    },
    tellGone: ({ to }) => void (to.trim() && tellGone(to)),
  }
}
