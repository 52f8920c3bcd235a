/*
 * Answers the requests to the Word kernel that carry bytes. The op in the header picks the work,
 * and the result goes back as an envelope with facts in the header and bytes in the payload. All
 * but the import repair are finished on return; that one comes back as steps which the caller has
 * to run.
 */
import type { Steps } from '@/kernels/frame'
import type { Envelope } from './exports'
import { BrokenRequest } from './exports'
import { repairInSteps } from './package/import-repair'
import { restoreAuthorIdentity } from './package/own-facts'
import { omitHeaderFooter, readPackagePart } from './package/part-requests'
import type { WordKernel } from './word-kernel'

interface Header {
  readonly op?: string
  readonly path?: string
  readonly deobfuscate?: boolean
  readonly key?: string
  readonly colors?: boolean
}

const NOTHING = new Uint8Array(0)

/** A request that brings bytes or asks for some. */
export function binaryRequest(kernel: WordKernel, { header, payload }: Envelope): Envelope | Steps<Envelope> {
  // The header is cast, not checked; an absent or unknown op ends in the BrokenRequest below.
  const { op, path = '', deobfuscate, key, colors = false } = header as Header
  switch (op) {
    case 'repairImport':
      // A copy is handed on here and below, so work on the bytes can't change the payload of the
      // request.
      return repair(payload.slice(), colors)
    case 'restoreAuthorIdentity': {
      const { changed, identities, bytes } = restoreAuthorIdentity(payload.slice())
      return { header: { changed, identities }, payload: bytes }
    }
    case 'omitHeaderFooter':
      return { header: {}, payload: omitHeaderFooter(payload.slice()) }
    case 'readPackagePart':
      return { header: {}, payload: readPackagePart(kernel.package, path, deobfuscate ? (key ?? '') : undefined) }
    case 'prepareAssemblyDocx':
      kernel.prepareAssembly(payload.slice())
      return { header: { ready: true }, payload: NOTHING }
    case 'exportLiveBase':
      return { header: {}, payload: kernel.exportLiveBase() }
    case 'exportLiveBaseReferenced':
      return { header: {}, payload: kernel.exportLiveBase(true) }
    case 'restoreLiveBaseReferenced':
      kernel.restoreLiveBase(payload.slice())
      return { header: { restored: true }, payload: NOTHING }
    default:
      throw new BrokenRequest(`Unknown request: ${op}.`)
  }
}

/**
 * Nothing runs until the caller asks for the first step; yield* then passes on each step of the
 * repair.
 */
function* repair(bytes: Uint8Array, colors: boolean): Steps<Envelope> {
  const { repairsApplied, bytes: payload } = yield* repairInSteps(bytes, colors)
  return { header: { repairsApplied }, payload }
}
