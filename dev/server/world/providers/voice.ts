/** A voice without a dictionary: each letter is a short vowel sound, so a text keeps its length and rhythm. */
const SAMPLE_RATE = 16_000
const PITCHES = new Map([
  ['low', 100],
  ['high', 220],
])
/** The two resonances, in hertz, that make a, e, i, o and u. */
const VOWELS = [
  [730, 1090],
  [530, 1840],
  [270, 2290],
  [570, 840],
  [300, 870],
] as const

function soundOf(letter: string, pitch: number, length: number): number[] {
  if (!/[\p{L}\p{N}]/u.test(letter)) return Array.from({ length }, () => 0)
  const [first, second] = VOWELS[letter.codePointAt(0)! % VOWELS.length]!
  return Array.from({ length }, (_, index) => {
    const sincePulse = (index / SAMPLE_RATE) % (1 / pitch)
    const ring = (hertz: number) => Math.sin(2 * Math.PI * hertz * sincePulse) * Math.exp(-400 * sincePulse)
    return (0.3 * ring(first) + 0.15 * ring(second)) * Math.sin((Math.PI * index) / length)
  })
}

/** A WAV file: one channel, 16 bits. */
export function speak(text: string, { voice, speed }: Record<string, unknown>): Buffer {
  const pace = Math.min(Math.max(Number(speed) || 1, 0.25), 4)
  const length = Math.round((SAMPLE_RATE * 0.07) / pace)
  const samples = [...text].flatMap((letter) => soundOf(letter, PITCHES.get(String(voice)) ?? 150, length))
  const file = Buffer.alloc(44 + samples.length * 2)
  file.write('RIFF')
  file.writeUInt32LE(file.length - 8, 4)
  file.write('WAVEfmt ', 8)
  file.writeUInt32LE(16, 16) // length of the format
  file.writeUInt16LE(1, 20) // PCM
  file.writeUInt16LE(1, 22) // channels
  file.writeUInt32LE(SAMPLE_RATE, 24)
  file.writeUInt32LE(SAMPLE_RATE * 2, 28) // bytes a second
  file.writeUInt16LE(2, 32) // bytes a sample
  file.writeUInt16LE(16, 34) // bits a sample
  file.write('data', 36)
  file.writeUInt32LE(samples.length * 2, 40)
  samples.forEach((sample, index) => file.writeInt16LE(Math.round(sample * 32_767), 44 + index * 2))
  return file
}
