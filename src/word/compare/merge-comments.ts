import { collectCommentAnchors, paragraphsOf, type WordComment, type WordDocument } from '@/word/model'
import { findSameComment, withComments, withReplies } from './carry-comments'

/**
 * Brings the comments of two copies together in the merged text: those that only one has, the replies to the others, and
 * what was resolved. What somebody has deleted stays away. `places` tells where paragraphs of the other copy are now.
 */
export function mergeComments(
  base: WordDocument,
  local: WordDocument,
  remote: WordDocument,
  merged: WordDocument,
  places: ReadonlyMap<string, string>,
): WordDocument {
  const [inBase, inLocal, inRemote] = [base, local, remote].map(({ comments }) => findSameComment(comments))
  const [before, after] = [local, merged].map(({ blocks }) => collectCommentAnchors(blocks))
  const isLost = ({ id }: WordComment) => before!.has(id) && !after!.has(id)

  const together = (mine: WordComment): WordComment => {
    const [old, theirs] = [inBase!(mine), inRemote!(mine)]
    if (!theirs) return mine
    const isOld = findSameComment(old?.replies ?? [])
    const answered = withReplies(
      mine,
      theirs.replies?.filter((reply) => !isOld(reply)),
    )
    const isDecided = old !== undefined && (old.resolved ?? false) !== (theirs.resolved ?? false)
    return isDecided ? { ...answered, resolved: theirs.resolved ?? false } : answered
  }
  const kept = local.comments.filter((comment) => !isLost(comment)).map(together)
  const isSame = kept.length === local.comments.length && kept.every((comment, at) => comment === local.comments[at])
  let document: WordDocument = isSame ? merged : { ...merged, comments: kept }

  // Text that only the other copy still has takes comments of the old one with it, but none that were made here since.
  const back = local.comments.filter((comment) => isLost(comment) && (!inBase!(comment) || inRemote!(comment)))
  if (back.length > 0) document = withComments({ ...local, comments: back }, document, nearestPlaces(local, document))
  const fresh = remote.comments.filter((comment) => !inBase!(comment) && !inLocal!(comment))
  return fresh.length > 0 ? withComments({ ...remote, comments: fresh }, document, places) : document
}

/** For each paragraph itself, or the one before it that is still there. */
function nearestPlaces(local: WordDocument, merged: WordDocument): ReadonlyMap<string, string> {
  const present = new Set(paragraphsOf(merged).map(({ id }) => id))
  const places = new Map<string, string>()
  let last: string | undefined
  for (const { id } of paragraphsOf(local)) {
    if (present.has(id)) last = id
    if (last !== undefined) places.set(id, last)
  }
  return places
}
