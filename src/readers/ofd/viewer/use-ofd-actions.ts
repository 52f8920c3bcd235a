/*
 * Carries out a document's actions in the viewer: jumps, links, attachments, sounds and films. A
 * call of run counts the actions against a budget, drops those that are not allowed, and hands the
 * rest to the action runner with a host object whose functions the embedding host may replace.
 * Playing media and the count are shared by all runs until reset. Media and attachments are read
 * through a package editor that is opened for one read and closed again.
 */
import { nextTick, onBeforeUnmount, shallowRef } from 'vue'
import { editorTaskAbortError, withEditorTaskAbort } from '@/core/artifacts'
import { requestFileDelivery } from '@/core/host'
import { type OfdDestination, parseOfdDestination } from '../actions/destination'
import { type OfdActionHost, runOfdActions, type SoundOptions } from '../actions/run-actions'
import { openOfdPackageEditor } from '../package/editor'
import { OfdFailure } from '../package/failure'
import { childRecord } from '../package/markup'
import type { OfdAction } from '../render/document'
import type { OfdOpenSource } from './use-ofd-source'

/** A sound or a film that plays. */
export interface OfdMedia {
  readonly id: string
  readonly kind: 'audio' | 'video'
  readonly url: string
  readonly repeat: boolean
}

export interface OfdActionPort {
  readonly source: OfdOpenSource
  mediaElement(): HTMLMediaElement | null
  /** The page in view, from 0. */
  activePage(): number
  goTo(page: number, destination: OfdDestination): unknown
  /** What the host does itself. */
  host(): Partial<OfdActionHost> | undefined
  /** Whether the document's own actions may do more than go to other places. */
  trustsDocument(): boolean
}

/**
 * The budget covers all runs since the last reset, not a single one, so actions that keep
 * triggering each other come to an end.
 */
const mostActions = 10_000

/** The host's functions may be methods of a class. */
function withOverrides(own: OfdActionHost, host: Partial<OfdActionHost> = {}): OfdActionHost {
  // Only names that the viewer's own host has are looked up, so other members of the given host
  // are ignored. Binding keeps its this, which would be lost once the function sits in the new
  // object.
  const names = Object.keys(own) as (keyof OfdActionHost)[]
  const replaced = names.filter((name) => host[name]).map((name) => [name, host[name]!.bind(host)])
  return { ...own, ...Object.fromEntries(replaced) }
}

/**
 * What the actions of a document do in the viewer. Those that run by themselves may only go to other places, unless the
 * host trusts the document.
 */
export function useOfdActions({ source, mediaElement, activePage, goTo, host, trustsDocument }: OfdActionPort) {
  const media = shallowRef<OfdMedia>()
  let count = 0

  function closeMedia() {
    mediaElement()?.pause()
    // An object URL keeps its blob in memory until it is revoked, so each one must pass through
    // here before media is replaced.
    if (media.value) URL.revokeObjectURL(media.value.url)
    media.value = undefined
  }
  onBeforeUnmount(closeMedia)

  async function play(id: string, kind: OfdMedia['kind'], { volume, repeat, synchronous }: SoundOptions) {
    // The id of the medium is looked up for the page in view. Without such a page the lookup falls
    // back to the first document and names no page.
    const page = source.overview.value!.pages[activePage()]
    const editor = await openOfdPackageEditor(source.bytes()!)
    let blob: Blob
    try {
      blob = editor.media(id, { documentIndex: page?.documentIndex ?? 0, ...(page && { pageId: page.id }) })
    } finally {
      editor.close()
    }
    // One medium plays at a time. The old one is closed only after the new one was found, so an
    // unknown id leaves it playing.
    closeMedia()
    media.value = { id, kind, url: URL.createObjectURL(blob), repeat }
    // Vue has to render the new value before the element can be asked for.
    await nextTick()
    const element = mediaElement()
    if (!element) throw new Error('Media playback is unavailable.')
    element.volume = volume / 100
    try {
      await element.play()
    } catch (cause) {
      // An element without an error of its own was refused for another reason, such as the
      // browser's autoplay rules, and that cause is passed on as it is.
      if (!element.error) throw cause
      throw new OfdFailure('UnplayableMedia', 'This browser cannot play the document’s media format.')
    }
    // Only a synchronous sound holds up the actions after it until it has ended; loading another
    // document ends the wait too.
    if (!synchronous) return
    const ended = new Promise<void>((resolve, reject) => {
      element.addEventListener('ended', () => resolve(), { once: true })
      element.addEventListener('error', () => reject(new Error('Audio playback failed.')), { once: true })
    })
    await withEditorTaskAbort(ended, source.signal())
  }

  async function readAttachment(id: string, documentIndex = 0): Promise<Blob> {
    const bytes = source.bytes()
    if (!bytes) throw new Error('Document is not loaded.')
    const editor = await openOfdPackageEditor(bytes)
    try {
      return editor.attachment(id, documentIndex)
    } finally {
      editor.close()
    }
  }

  async function saveAttachment(id: string): Promise<void> {
    const documents = source.overview.value?.documents ?? []
    // The first document that has the id wins. When none has it, the index is -1, the lookup gives
    // undefined and the failure below is thrown.
    const documentIndex = documents.findIndex(({ attachments }) => attachments.some((entry) => entry.id === id))
    const attachment = documents[documentIndex]?.attachments.find((entry) => entry.id === id)
    if (!attachment) throw new OfdFailure('UnknownAttachment', 'Unknown OFD attachment.')
    // Only the part after the last slash or backslash is kept; a name that ends in one becomes
    // "attachment".
    const ownName = attachment.name.split(/[/\\]/).at(-1) || 'attachment'
    // Some producers leave the ending to the file that is attached.
    const ending = /\.[^./]+$/.exec(attachment.path)?.[0] ?? ''
    // A name "report" with the path "files/a1.pdf" is saved as "report.pdf", while "notes.docx"
    // stays as it is. Up to five word characters after the last dot count as an ending, so
    // "plan.v2" gets nothing added either.
    const fileName = /\.\w{1,5}$/.test(ownName) ? ownName : ownName + ending
    await requestFileDelivery({ blob: await readAttachment(id, documentIndex), fileName, intent: 'export' })
  }

  const hostOf = (documentIndex: number): OfdActionHost => ({
    goTo(destination) {
      const pages = source.overview.value?.pages ?? []
      // Page ids are compared within the document that the action belongs to; the index found
      // counts over the pages of all documents, as goTo expects.
      const page = pages.findIndex(
        ({ id, documentIndex: own = 0 }) => id === destination.pageId && own === documentIndex,
      )
      if (page < 0) throw new OfdFailure('UnknownDestination', 'Unknown destination page.')
      return goTo(page, destination)
    },
    resolveBookmark(name) {
      const bookmarks = source.overview.value?.documents[documentIndex]?.bookmarks ?? []
      const bookmark = bookmarks.find(({ attributes }) => attributes.Name === name)
      const place = bookmark && childRecord(bookmark, 'Dest')
      return place && parseOfdDestination(place)
    },
    openAttachment: (id) => saveAttachment(id),
    openUri(uri) {
      // An address without a scheme, such as a relative path, fails here as well.
      if (!/^(?:https?|mailto|tel):/i.test(uri)) {
        throw new OfdFailure('UnsupportedLink', 'This browser cannot open this link type.')
      }
      window.open(uri, '_blank', 'noopener,noreferrer')
    },
    playSound: (id, options) => play(id, 'audio', options),
    async playMovie(id, operator) {
      if (operator === 'Play') return play(id, 'video', { volume: 100, repeat: false, synchronous: false })
      // An operator other than Play affects only the medium with this id; while another one is
      // loaded, nothing happens.
      const element = media.value?.id === id ? mediaElement() : null
      if (operator === 'Resume') await element?.play()
      else element?.pause()
      // Media elements know no stop, so it is a pause followed by a return to the start.
      if (operator === 'Stop' && element) element.currentTime = 0
    },
  })

  /** Fails with the reason; one of a document that isn't shown any more is no fault. */
  async function run(actions: readonly OfdAction[], isByPerson: boolean, documentIndex: number): Promise<void> {
    // The signal is taken before anything is awaited, so the run stays tied to the document it
    // began with, even if another is loaded meanwhile.
    const signal = source.signal()
    count += actions.length
    if (count > mostActions) throw new OfdFailure('DamagedAction', 'Document action execution budget exceeded.')
    const allowed = isByPerson || trustsDocument() ? actions : actions.filter(({ type }) => type === 'Goto')
    try {
      await runOfdActions(allowed, withOverrides(hostOf(documentIndex), host()), signal)
    } catch (error) {
      // After an abort, whatever error came up is a mere consequence, so callers get the abort
      // error and can tell it from a real failure.
      throw signal?.aborted ? editorTaskAbortError(signal) : error
    }
  }

  return {
    media,
    closeMedia,
    readAttachment,
    saveAttachment,
    run,
    /** For a new document. */
    reset() {
      closeMedia()
      count = 0
    },
  }
}
