/*
 * Awaits each member before asking the next, and stops early only for an exact answer or an abort.
 * Any other error becomes a missing answer, so one broken member doesn't keep the later ones from
 * being asked.
 */
import {
  failureMessage,
  type FontResolution,
  type FontResolver,
  isAbortError,
  isSameFontFamily,
  isUsableFont,
  normalizeFontResolution,
  throwIfFontResolutionAborted,
} from './resolution'

/**
 * Asks resolvers in turn: the first face of the family itself wins, then the first usable substitute, then the last
 * failure. Absent members are left out.
 */
export function chainFontResolvers(...members: (FontResolver | undefined | null)[]): FontResolver {
  const resolvers = members.filter((member) => member != null)
  return {
    async resolve(request) {
      throwIfFontResolutionAborted(request)
      const { family } = request
      let substitute: FontResolution | undefined
      let failure: FontResolution | undefined
      for (const resolver of resolvers) {
        try {
          // Each member gets its own shallow copy, so a property it sets doesn't reach the next
          // one. Normalizing turns an empty answer into a missing one.
          const answer = normalizeFontResolution(family, await resolver.resolve({ ...request }))
          throwIfFontResolutionAborted(request)
          if (!isUsableFont(answer)) failure = answer
          else if (!answer.resolvedFamily || isSameFontFamily(answer.resolvedFamily, family)) return answer
          else substitute ??= answer
        } catch (error) {
          // Once the signal has aborted, its reason goes out in place of whatever the member
          // threw.
          throwIfFontResolutionAborted(request)
          if (isAbortError(error)) throw error
          failure = { requestedFamily: family, missing: true, message: failureMessage(error) }
        }
      }
      return (
        substitute ??
        failure ?? { requestedFamily: family, missing: true, message: `No font resolver could resolve ${family}.` }
      )
    },
  }
}
