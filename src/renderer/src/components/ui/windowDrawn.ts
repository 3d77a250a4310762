import { createContext } from 'react'

/** Whether the window around it has been in a picture. What takes long to draw waits for that. */
export const WindowDrawnContext = createContext(true)
