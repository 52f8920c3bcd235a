import { paragraphsOf, paragraphText, type WordComment, type WordDocument } from '@/word/model'

export const hasPendingChanges = ({ revisions }: Pick<WordDocument, 'revisions'>): boolean =>
  revisions.some(({ status }) => status === 'pending')

/**
 * Whether a copy, read again after it was written, lacks texts, comments or tracked changes of the document it was written
 * from, or shows changes that this one doesn't have.
 */
export const hasCopyLoss = (written: WordDocument, document: WordDocument): boolean =>
  hasPendingChanges(written) !== hasPendingChanges(document) || contentOf(written) !== contentOf(document)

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
