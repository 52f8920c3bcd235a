import { ref, type Ref } from 'vue'
import type { CellEditing } from '../grid/typing/cell-editing'

/** Puts functions into formulas, and remembers which. */
export interface FunctionInsertion {
  /** The last ones first. */
  readonly recent: Readonly<Ref<readonly string[]>>
  /** Begins a formula with the function, or goes on with the one that is being typed. */
  insert(name: string): void
  /** Puts a name of the workbook into the formula. */
  insertName(name: string): void
}

const MOST_RECENT = 10

export function useFunctionInsertion(editing: CellEditing): FunctionInsertion {
  const recent = ref<readonly string[]>([])

  function insertText(text: string) {
    if (editing.cell.value && editing.text.value.startsWith('=')) editing.insertText(text)
    else if (editing.cell.value || editing.start()) {
      editing.text.value = ''
      editing.insertText(`=${text}`)
    }
  }

  return {
    recent,
    insert(name) {
      recent.value = [name, ...recent.value.filter((other) => other !== name)].slice(0, MOST_RECENT)
      insertText(`${name}(`)
    },
    insertName: insertText,
  }
}
