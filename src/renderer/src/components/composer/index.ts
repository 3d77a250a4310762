export { DraftView } from './DraftView.tsx'
export { InputBox, type InputBoxProps } from './InputBox.tsx'
