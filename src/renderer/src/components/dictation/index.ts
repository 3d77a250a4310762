export { DictationButton } from './DictationButton.tsx'
export { DictationFailure } from './DictationFailure.tsx'
