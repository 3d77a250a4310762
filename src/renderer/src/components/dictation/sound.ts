/** What models of speech work with. */
const SAMPLE_RATE = 16_000
/** The samples of which the loudness is measured together: some hundredths of a second, less than a syllable. */
const WINDOW = 1_024
/** A quiet room is less loud than this, where 1 is the loudest. */
const SILENCE = 0.003

/** Reads a recording in one channel. */
export async function readSound(recording: Blob): Promise<Float32Array> {
  const context = new OfflineAudioContext(1, 1, SAMPLE_RATE)
  const sound = await context.decodeAudioData(await recording.arrayBuffer())
  return sound.getChannelData(0)
}

/** Models that are given silence make up a text. */
export function isSilent(sound: Float32Array): boolean {
  for (let start = 0; start < sound.length; start += WINDOW) {
    const window = sound.subarray(start, start + WINDOW)
    if (Math.sqrt(window.reduce((sum, value) => sum + value * value, 0) / window.length) > SILENCE) return false
  }
  return true
}

/** A WAV file with 16 bits a sample, which every server can read. */
export function toWav(sound: Float32Array): Blob {
  const header = new DataView(new ArrayBuffer(44))
  const write = (offset: number, text: string) => {
    for (let index = 0; index < text.length; index++) header.setUint8(offset + index, text.charCodeAt(index))
  }
  const size = sound.length * 2
  write(0, 'RIFF')
  header.setUint32(4, 36 + size, true)
  write(8, 'WAVEfmt ')
  header.setUint32(16, 16, true)
  header.setUint16(20, 1, true)
  header.setUint16(22, 1, true)
  header.setUint32(24, SAMPLE_RATE, true)
  header.setUint32(28, SAMPLE_RATE * 2, true)
  header.setUint16(32, 2, true)
  header.setUint16(34, 16, true)
  write(36, 'data')
  header.setUint32(40, size, true)
  const samples = Int16Array.from(sound, (value) => Math.max(-1, Math.min(1, value)) * 0x7f_ff)
  return new Blob([header, samples], { type: 'audio/wav' })
}
