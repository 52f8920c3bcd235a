/*
 * Carries out a document's actions by checking their parameters and calling the matching method of
 * an `OfdActionHost`. `runOfdActions` takes them in order and awaits each result, so a host delays
 * the next action by returning a promise. A thrown error or an abort ends the run, and the actions
 * after it don't start.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { OfdFailure } from '../package/failure'
import { childRecord } from '../package/markup'
import type { OfdAction } from '../render/document'
import { type OfdDestination, parseOfdDestination } from './destination'

export interface SoundOptions {
  /** From 0 to 100. */
  readonly volume: number
  readonly repeat: boolean
  /** The next action waits until the sound has ended. */
  readonly synchronous: boolean
}

/** What actions do in the application. */
export interface OfdActionHost {
  goTo(destination: OfdDestination): unknown
  /**
   * Undefined makes a Goto action fail with `UnknownDestination`.
   */
  resolveBookmark(name: string): OfdDestination | undefined
  openAttachment(id: string, inNewWindow: boolean): unknown
  openUri(uri: string): unknown
  playSound(resourceId: string, options: SoundOptions): unknown
  playMovie(resourceId: string, operator: string): unknown
}

const operators = new Set(['Play', 'Stop', 'Pause', 'Resume'])
const isTrue = (text: string | undefined) => text === 'true' || text === '1'

/** Runs actions one after the other, up to the first that fails. */
export async function runOfdActions(
  actions: readonly OfdAction[],
  host: OfdActionHost,
  signal?: AbortSignal,
): Promise<void> {
  for (const action of actions) {
    throwIfEditorTaskAborted(signal)
    await runAction(action, host)
  }
  // An abort during the last action has no further loop pass to notice it, so it is checked once
  // more here.
  throwIfEditorTaskAborted(signal)
}

function runAction({ type, parameters }: OfdAction, host: OfdActionHost): unknown {
  const { attributes } = parameters
  switch (type) {
    case 'Goto': {
      const place = childRecord(parameters, 'Dest')
      const bookmark = childRecord(parameters, 'Bookmark')
      // A Dest wins over a Bookmark when both are there; the bookmark is then not looked up.
      const destination = place
        ? parseOfdDestination(place)
        : bookmark && host.resolveBookmark(bookmark.attributes.Name ?? '')
      if (!destination) throw new OfdFailure('UnknownDestination', 'Unknown OFD bookmark or destination.')
      return host.goTo(destination)
    }
    case 'GotoA':
      // A missing NewWindow counts as true, but a given value other than "true" or "1" counts as
      // false.
      return host.openAttachment(attributes.AttachID ?? '', isTrue(attributes.NewWindow ?? 'true'))
    case 'URI': {
      const { URI: uri = '', Base: base } = attributes
      // Without a Base the URI goes to the host unchanged. With one, `new URL` throws if the two
      // don't make a valid address.
      return host.openUri(base === undefined ? uri : new URL(uri, base).href)
    }
    case 'Sound': {
      const volume = Number(attributes.Volume ?? 100)
      // The negated test also catches NaN, so a volume of "loud" fails just as 101 does.
      if (!(volume >= 0 && volume <= 100)) throw new OfdFailure('DamagedAction', 'Sound volume must be in [0,100].')
      const repeat = isTrue(attributes.Repeat)
      // A repeating sound has no end to wait for, so Repeat overrides Synchronous.
      const synchronous = !repeat && isTrue(attributes.Synchronous)
      return host.playSound(attributes.ResourceID ?? '', { volume, repeat, synchronous })
    }
    case 'Movie': {
      const operator = attributes.Operator ?? 'Play'
      if (!operators.has(operator)) throw new OfdFailure('DamagedAction', 'Invalid movie operator.')
      return host.playMovie(attributes.ResourceID ?? '', operator)
    }
    default:
      throw new OfdFailure('DamagedAction', 'Unknown OFD action type.')
  }
}
