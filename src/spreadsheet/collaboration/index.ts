export {
  WorkbookCoauthoringError,
  type WorkbookCoauthoringOptions,
  WorkbookCoauthoringSession,
  type WorkbookTransaction,
} from './coauthoring-session'
