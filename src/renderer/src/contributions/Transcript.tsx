import type { TranscriptProps } from '../components/chat/Transcript.tsx'
import { contributed } from './registry.ts'

/** What an agent was told, has done and has answered, for the subjects that show its work. */
export function Transcript(props: TranscriptProps) {
  const Contributed = contributed().find(({ Transcript }) => Transcript)?.Transcript
  return Contributed && <Contributed {...props} />
}
