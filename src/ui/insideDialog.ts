import { createContext } from 'react'

/** true within a dialog. Dialogs block scrolling outside of them, so menus and popovers within one must be modal. */
export const InsideDialog = createContext(false)
