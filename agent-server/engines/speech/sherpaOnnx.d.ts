/** The part of the library that is used here; it comes without types. */
declare module 'sherpa-onnx-node' {
  export interface OfflineStream {
    acceptWaveform(sound: { samples: Float32Array; sampleRate: number }): void;
    setOption(name: string, value: string): void;
  }
  export interface OfflineRecognizer {
    createStream(): OfflineStream;
    decodeAsync(stream: OfflineStream): Promise<{ text: string }>;
  }
  export interface WhisperConfig {
    modelConfig: {
      whisper: { encoder: string; decoder: string; language: string };
      tokens: string;
      numThreads: number;
    };
  }
  const library: {
    OfflineRecognizer: { createAsync(config: WhisperConfig): Promise<OfflineRecognizer> };
  };
  export default library;
}
