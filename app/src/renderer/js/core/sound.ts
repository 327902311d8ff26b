const PITCH = 880 // Hz
const LOUDNESS = 0.06
const LENGTH = 0.5 // s

/** One soft note. It is made here, so there is no sound file to wait for. */
export function playNote(): void {
  const audio = new AudioContext()
  const volume = new GainNode(audio, { gain: 0 })
  const note = new OscillatorNode(audio, { frequency: PITCH })
  volume.gain.linearRampToValueAtTime(LOUDNESS, audio.currentTime + 0.02)
  volume.gain.exponentialRampToValueAtTime(0.0001, audio.currentTime + LENGTH)
  note.connect(volume).connect(audio.destination)
  note.onended = () => void audio.close()
  note.start()
  note.stop(audio.currentTime + LENGTH)
}
