/** The sound of a conversation: what the microphone hears goes out in small pieces, what comes back is played in order. */

/** Runs beside the page, so that a busy page swallows no word. It collects a tenth of a second at a time. */
const CAPTURE = `registerProcessor('voice-capture', class extends AudioWorkletProcessor {
  constructor() { super(); this.samples = new Int16Array(sampleRate / 10); this.filled = 0 }
  process([[channel]]) {
    for (const value of channel ?? []) {
      this.samples[this.filled++] = Math.max(-1, Math.min(1, value)) * 32767
      if (this.filled === this.samples.length) {
        this.port.postMessage(this.samples.buffer.slice(0)); this.filled = 0
      }
    }
    return true
  }
})`;

const toBase64 = (data: ArrayBuffer) => btoa(String.fromCharCode(...new Uint8Array(data)));

/** 16-bit samples, lowest byte first, as the numbers that a browser plays. */
function samplesOf(base64: string): Float32Array<ArrayBuffer> {
  const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0));
  const view = new DataView(bytes.buffer);
  return Float32Array.from(
    { length: Math.floor(bytes.length / 2) },
    (_, index) => view.getInt16(index * 2, true) / 32_768,
  );
}

export interface VoiceAudio {
  play(base64: string): void;
  /** The other side was interrupted: what it still had to say is dropped. */
  hush(): void;
  setMuted(muted: boolean): void;
  close(): void;
}

export async function openVoiceAudio(options: {
  /** Samples a second that each side wants. */
  inputRate: number;
  outputRate: number;
  onHeard: (base64: string) => void;
  onSpeaking: (speaking: boolean) => void;
  /** It was pulled out, or taken away by the system. */
  onMicrophoneGone: () => void;
}): Promise<VoiceAudio> {
  const { inputRate, outputRate, onHeard, onSpeaking, onMicrophoneGone } = options;
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true, channelCount: 1 },
  });
  for (const track of stream.getTracks()) track.onended = onMicrophoneGone;
  const context = new AudioContext({ sampleRate: inputRate });
  const close = () => {
    for (const track of stream.getTracks()) track.stop();
    void context.close().catch(() => {});
  };
  try {
    const module = URL.createObjectURL(new Blob([CAPTURE], { type: 'text/javascript' }));
    await context.audioWorklet.addModule(module).finally(() => URL.revokeObjectURL(module));
    await context.resume();
  } catch (error) {
    close();
    throw error;
  }
  const capture = new AudioWorkletNode(context, 'voice-capture', { numberOfOutputs: 0 });
  capture.port.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => onHeard(toBase64(data));
  context.createMediaStreamSource(stream).connect(capture);

  const playing = new Set<AudioBufferSourceNode>();
  let free = 0;
  return {
    play(base64) {
      const samples = samplesOf(base64);
      if (samples.length === 0) return;
      const buffer = context.createBuffer(1, samples.length, outputRate);
      buffer.copyToChannel(samples, 0);
      const source = new AudioBufferSourceNode(context, { buffer });
      source.connect(context.destination);
      source.onended = () => {
        if (playing.delete(source) && playing.size === 0) onSpeaking(false);
      };
      free = Math.max(free, context.currentTime);
      source.start(free);
      free += buffer.duration;
      if (playing.size === 0) onSpeaking(true);
      playing.add(source);
    },
    hush() {
      const stopped = [...playing];
      playing.clear();
      for (const source of stopped) source.stop();
      free = 0;
      if (stopped.length > 0) onSpeaking(false);
    },
    setMuted(muted) {
      for (const track of stream.getAudioTracks()) track.enabled = !muted;
    },
    close,
  };
}
