/*
 * Checks a command's field names against commandFacts, then walks through the texts of those kinds
 * that carry some. The first problem throws InvalidArgument with the path to the value, and a
 * command that passes is left unchanged.
 */
import { isValidXml10String } from '@/ooxml'
import { type DocxCommand, commandFacts, WordEditorError } from '@/word/model'

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)

/** Refuses fields that a command doesn't have, and texts that no package can hold. The rest is checked where it runs. */
export function validateCommandPayload(command: DocxCommand): void {
  const { type } = command
  // For an unknown type the list is empty, so a field besides `type` is refused.
  const known = commandFacts[type]?.payloadKeys ?? []
  // A field set to undefined still counts as present.
  const stray = Object.keys(command).find((name) => name !== 'type' && !known.includes(name))
  if (stray !== undefined) throw invalid(`${type} has no field ${stray}. Allowed: ${known.join(', ')}.`)
  switch (command.type) {
    case 'text.insert':
      return checkText(command.text, `${type} text`)
    case 'text.replaceAll':
      return checkText(command.replacement, `${type} replacement`)
    case 'text.insertRich':
      return checkParagraphs(command.paragraphs)
    case 'paragraph.format':
    case 'text.format':
      return checkDeep(command.format, `${type} format`)
    case 'contentControl.insert':
    case 'contentControl.update': {
      for (const key of ['tag', 'title', 'placeholder'] as const) {
        // Null and undefined skip the check, but an empty string goes through it.
        if (command[key] !== undefined && command[key] !== null) checkText(command[key], `${type} ${key}`)
      }
      checkDeep(command.binding, `${type} binding`)
    }
  }
}

function checkParagraphs(paragraphs: DocxCommand<'text.insertRich'>['paragraphs']): void {
  const path = 'text.insertRich paragraphs'
  if (!Array.isArray(paragraphs)) throw invalid(`${path} must be an array.`)
  for (const [index, paragraph] of paragraphs.entries()) {
    const place = `${path}[${index}]`
    // The optional chaining gives a null paragraph this message with its index instead of a
    // TypeError.
    if (!Array.isArray(paragraph?.runs)) throw invalid(`${place}.runs must be an array.`)
    for (const [at, run] of paragraph.runs.entries()) {
      checkText(run.text, `${place}.runs[${at}].text`)
      checkDeep(run.format, `${place}.runs[${at}].format`)
    }
    checkDeep(paragraph.format, `${place}.format`)
    // Only undefined counts as absent here: null is refused because it isn't a string.
    if (paragraph.styleId !== undefined) checkText(paragraph.styleId, `${place}.styleId`)
  }
}

function checkText(value: unknown, path: string): void {
  if (typeof value !== 'string')
    throw invalid(`${path} must be a string containing only XML 1.0-compatible characters.`)
  if (isValidXml10String(value)) return
  throw invalid(`${path} contains a character forbidden by XML 1.0; an XML 1.0-compatible string is required.`)
}

/**
 * Follows arrays and objects down to their strings and lets numbers, booleans, null and undefined
 * pass, so absent formats need no test before the call. The path grows on the way: for `{ a: ['x']
 * }` under "text.format format", the string is named "text.format format.a[0]".
 */
function checkDeep(value: unknown, path: string): void {
  if (typeof value === 'string') checkText(value, path)
  else if (Array.isArray(value)) value.forEach((item, index) => checkDeep(item, `${path}[${index}]`))
  else if (typeof value === 'object' && value !== null) {
    for (const [key, inner] of Object.entries(value)) checkDeep(inner, `${path}.${key}`)
  }
}
