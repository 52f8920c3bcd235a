import type { MarkdownIt, Token } from 'markdown-it'
import { plainTextOf } from '../model'

/** Holds the line of a task's check box, counted from 0 in what was rendered. */
export const taskLineAttribute = 'data-task-line'

const taskMark = /^\[([ xX])\](?=\s|$)/

/** List items that begin with "[ ]" or "[x]" get a check box. */
export function addTaskLists(parser: MarkdownIt): void {
  parser.core.ruler.push('qrn_tasks', ({ tokens, Token: NewToken }) => {
    for (const [index, token] of tokens.entries()) {
      const [item, paragraph] = [tokens[index - 2], tokens[index - 1]]
      if (item?.type !== 'list_item_open' || paragraph?.type !== 'paragraph_open') continue
      const mark = token.children?.[0]?.type === 'text' && taskMark.exec(token.children[0].content)
      if (!mark) continue
      token.children![0]!.content = token.children![0]!.content.slice(mark[0].length)
      token.children!.unshift(checkBox(new NewToken('qrn_task', 'input', 0), token, mark[1] !== ' '))
      item.attrJoin('class', 'qrn-kit-ui-markdown-task')
    }
  })
}

function checkBox(box: Token, { map, children }: Token, isChecked: boolean): Token {
  box.attrSet('type', 'checkbox')
  box.attrSet(taskLineAttribute, String(map![0]))
  box.attrSet('aria-label', plainTextOf(children ?? []).trim())
  box.attrSet('disabled', '')
  if (isChecked) box.attrSet('checked', '')
  return box
}
