import { paragraphsOf, paragraphText, type WordComment, type WordDocument } from '@/word/model'

/**
 * Whether a clean copy, read again after it was written, lacks texts or comments of the document it was written from, or
 * still shows tracked changes.
 */
export function hasCopyLoss(written: WordDocument, document: WordDocument): boolean {
  const isPending = written.revisions.some(({ status }) => status === 'pending')
  return isPending || contentOf(written) !== contentOf(document)
}

const contentOf = ({ blocks, comments }: WordDocument): string =>
  JSON.stringify([
    paragraphsOf({ blocks }).map((paragraph) => paragraphText(paragraph)),
    comments.map((comment) => essenceOf(comment)).toSorted(),
  ])

/** What every writer must keep of a thread. Spaces may differ. */
const essenceOf = ({ author, text, resolved, replies = [] }: WordComment): string =>
  [`${resolved === true}`, author, text, ...replies.flatMap((reply) => [reply.author, reply.text])]
    .join('\n')
    .replaceAll(/\s+/g, ' ')
