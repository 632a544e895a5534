import { createContext } from 'react'

/** A dialog holds back the wheel outside itself; menus and popovers opened from it must ask for their own. */
export const InsideDialog = createContext(false)
