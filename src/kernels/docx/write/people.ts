import { decodeXmlEntities } from '@/ooxml'
import { findAuthorIdentity, type WordDocument } from '@/word/model'
import type { SaveContext } from './part-writer'

/**
 * Leaves out the reviewers whom neither a comment nor a change names any more: their names come with accounts, which are
 * often mail addresses.
 */
export function writePeople({ editor, file }: SaveContext, mainPath: string, document: WordDocument): void {
  const path = file.relatedPart(mainPath, 'people')
  const text = path && editor.text(path)
  if (!text) return
  const { authorIdentities, comments, revisions } = document
  const authors = [
    ...comments.flatMap(({ author, replies = [] }) => [author, ...replies.map((reply) => reply.author)]),
    ...revisions.flatMap(({ status, author }) => (status === 'pending' && author !== undefined ? [author] : [])),
  ]
  const known = [...new Set(authors)].flatMap((author) => findAuthorIdentity(authorIdentities, author)?.names ?? [])
  // Comments may also speak to somebody.
  const named = JSON.stringify([comments, authors, known])
  const left = text.replaceAll(/<w15:person\b[^>]*?(?:\/>|>[\s\S]*?<\/w15:person>)/g, (person) => {
    const author = decodeXmlEntities(/\sw15:author\s*=\s*["']([^"']*)["']/.exec(person)?.[1] ?? '')
    return named.includes(JSON.stringify(author).slice(1, -1)) ? person : ''
  })
  if (left !== text) editor.write(path, left)
}
