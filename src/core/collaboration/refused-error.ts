import type { Rejection } from './coauthoring-client'

/** Whether an edit was refused only because others were at work there: it may be made again when they pause. */
export const isKeptOut = ({ reason, refusal }: Rejection): boolean =>
  reason === 'contested' || reason === 'lease-denied' || refusal === 'lease-conflict'

/** To be thrown for an edit that is refused at once. What isn't possible on the document itself says so as if it were one's own. */
export const refusalOf = (rejection: Rejection, RefusedError = CoauthoringRefusedError): Error =>
  rejection.cause instanceof Error ? rejection.cause : new RefusedError(rejection)

/** An edit that didn't get into a shared document. `key` names what people are told, with `parameters` in it. */
export class CoauthoringRefusedError extends Error {
  override readonly name: string = 'CoauthoringRefusedError'
  readonly code: string
  readonly key: string | undefined
  readonly parameters: Readonly<Record<string, string>>

  constructor(readonly rejection: Rejection) {
    const { reason, refusal = reason, message, holder } = rejection
    super(message ?? `The edit was refused: ${refusal}`)
    this.code = refusal
    const name = holder?.displayName
    this.parameters = name ? { name } : {}
    // What isn't possible on the document itself says so in its own words.
    if (isKeptOut(rejection)) this.key = name ? 'failure.coauthoring.held' : 'failure.coauthoring.taken'
    else if (refusal === 'history-conflict') this.key = 'failure.coauthoring.changedSince'
    else if (reason === 'ended') this.key = 'failure.coauthoring.ended'
    else if (reason !== 'intent-not-applicable') this.key = 'failure.coauthoring.refused'
  }
}
