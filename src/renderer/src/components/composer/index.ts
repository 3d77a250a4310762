export { DraftView } from './DraftView.tsx'
export { InputBox, type InputBoxProps } from './InputBox.tsx'
export { SESSION_MODE_LABEL } from './ModeMenu.tsx'
