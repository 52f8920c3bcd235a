import { attribute } from './docx-package'

/** A field to fill in, as older files describe it. Numbers that stand for "none" are left out. */
export interface FormFieldFacts {
  readonly kind: 'text' | 'check' | 'list'
  readonly name?: string
  readonly isLocked?: boolean
  readonly isCalculatedOnExit?: boolean
  readonly help?: string
  readonly status?: string
  /** What was chosen: 1 for a ticked box, or an entry's place. */
  readonly result?: number
  readonly usual?: number
  /** Of a box, in half points; as large as its line without. */
  readonly size?: number
  readonly entries?: readonly string[]
  /** Of a text: plain text, a number, a date, today, now, or a sum. */
  readonly type?: number
  readonly text?: string
  readonly format?: string
  readonly longest?: number
}

/** For settings: people only fill in what is meant for that. */
export const FORM_PROTECTION = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'

const TYPES = ['regular', 'number', 'date', 'currentDate', 'currentTime', 'calculated']
const KINDS: Readonly<Record<string, FormFieldFacts['kind']>> = {
  FORMTEXT: 'text',
  FORMCHECKBOX: 'check',
  FORMDROPDOWN: 'list',
}

/** What the code of a field makes it; nothing for fields that nobody fills in. */
export const formFieldOf = (code: string): FormFieldFacts | undefined => {
  const kind = KINDS[/^\s*(\w+)/.exec(code)?.[1]?.toUpperCase() ?? '']
  return kind && { kind }
}

const value = (name: string, content: string | number | undefined) =>
  content === undefined || content === '' ? '' : `<w:${name} w:val="${attribute(String(content))}"/>`

function choiceOf({
  kind,
  result,
  usual,
  size,
  entries = [],
  type = 0,
  text,
  format,
  longest,
}: FormFieldFacts): string {
  if (kind === 'check') {
    return `<w:checkBox>${value('size', size) || '<w:sizeAuto/>'}${value('default', usual)}${value('checked', result)}</w:checkBox>`
  }
  if (kind === 'list') {
    const list = entries.map((entry) => `<w:listEntry w:val="${attribute(entry)}"/>`).join('')
    return `<w:ddList>${value('result', result)}${value('default', usual)}${list}</w:ddList>`
  }
  const kindOfText = type > 0 ? value('type', TYPES[type]) : ''
  return `<w:textInput>${kindOfText}${value('default', text)}${value('maxLength', longest || undefined)}${value('format', format)}</w:textInput>`
}

/** The mark that begins a field, with what is known of one to fill in. */
export function fieldBegin(field: FormFieldFacts | undefined): string {
  if (!field) return '<w:r><w:fldChar w:fldCharType="begin"/></w:r>'
  const { name = '', isLocked, isCalculatedOnExit, help, status } = field
  const hint = (element: string, text: string | undefined) =>
    text ? `<w:${element} w:type="text" w:val="${attribute(text)}"/>` : ''
  return (
    `<w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:name w:val="${attribute(name)}"/>` +
    `<w:enabled${isLocked ? ' w:val="0"' : ''}/><w:calcOnExit w:val="${isCalculatedOnExit ? 1 : 0}"/>` +
    `${hint('helpText', help)}${hint('statusText', status)}${choiceOf(field)}</w:ffData></w:fldChar></w:r>`
  )
}
