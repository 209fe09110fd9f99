/*
 * Lets the user choose a microphone and test how loud it is. As long as no microphone has a name,
 * only a button asking for access is drawn; after that come the list and the test. The choice
 * belongs to the parent, while the list of devices, the running test and the last failure are kept
 * here. The test writes the level straight into its progress bar, without a render for each frame,
 * and ends by being taken off the page, which also gives the microphone back.
 */
import { Mic, Square } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useWhileSeen } from '../../shell/ui/useWhileSeen.ts';
import { useIntl } from '../../shell/i18n.ts';
import { explainMicrophone, openMicrophone, releaseMicrophone } from '../../shell/microphone.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { ProgressBar } from '../../shell/ui/ProgressBar.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { SettingRow } from '../../shell/ui/SettingRow.tsx';
import { microphoneMessages as texts } from './dictationMessages.ts';

/**
 * The list needs a string for each entry; towards the parent this one becomes null.
 */
const SYSTEM_DEFAULT = 'system_default';
/**
 * Also gives the seconds named in the text beside the bar: 5000 / 1000 = 5.
 */
const TEST_MS = 5_000;
const SAMPLES = 256;

interface MicrophoneSelectorProps {
  /** Null for the system's microphone. */
  selectedDeviceId: string | null;
  onDeviceChange: (deviceId: string | null) => void;
}

export function MicrophoneSelector({ selectedDeviceId, onDeviceChange }: MicrophoneSelectorProps) {
  const { formatMessage } = useIntl();
  const { microphones, areNamed, list } = useMicrophones();
  const [isTesting, setTesting] = useState(false);
  const [failure, setFailure] = useState('');
  const tell = (error: unknown) => setFailure(explainMicrophone(error));

  // Opening a microphone makes the browser ask for permission. The stream itself is not needed, so
  // it is released at once. The list is then read again, because the names can be seen only after
  // consent.
  async function askForAccess(): Promise<void> {
    setFailure('');
    try {
      releaseMicrophone(await openMicrophone(''));
    } catch (error) {
      console.error('Microphone permission denied:', error);
      tell(error);
    }
    await list();
  }

  const title = formatMessage(texts.microphone);
  // Also the case when no microphone is connected at all.
  if (!areNamed) {
    return (
      <SettingRow
        label={title}
        description={formatMessage(texts.grantAccessDescription)}
        control={
          <Button size="sm" variant="outline" onClick={() => void askForAccess()}>
            {formatMessage(texts.grantAccess)}
          </Button>
        }
      >
        <ErrorLine text={failure} />
      </SettingRow>
    );
  }
  // A microphone without a name is numbered by its place in the list, counted from 1: the third
  // one gets 3.
  const options = [
    { value: SYSTEM_DEFAULT, label: formatMessage(texts.systemDefault) },
    ...microphones.map(({ deviceId, label }, index) => ({
      value: deviceId,
      label: label || formatMessage(texts.microphoneLabel, { index: index + 1 }),
    })),
  ];
  // Undefined if the chosen microphone is unplugged. The list then shows the system's default, but
  // the stored choice is left alone and shows again once the device is back.
  const selected = microphones.find(({ deviceId }) => deviceId === selectedDeviceId);
  return (
    <SettingRow
      label={title}
      description={formatMessage(texts.chooseDescription)}
      control={
        <>
          <Select
            aria-label={title}
            className="h-8 w-48 text-sm"
            options={options}
            value={selected?.deviceId ?? SYSTEM_DEFAULT}
            shownValue={
              selected
                ? selected.label || formatMessage(texts.selectedMicrophone)
                : formatMessage(texts.systemDefault)
            }
            onValueChange={(id) => {
              // A test that runs would otherwise start over with the new microphone.
              setTesting(false);
              onDeviceChange(id === SYSTEM_DEFAULT ? null : id);
            }}
          />
          <Button
            size="sm"
            variant="outline"
            onClick={() => {
              setFailure('');
              setTesting(!isTesting);
            }}
          >
            {isTesting ? <Square aria-hidden /> : <Mic aria-hidden />}
            {formatMessage(isTesting ? texts.stop : texts.test)}
          </Button>
        </>
      }
    >
      {isTesting && (
        <MicrophoneTest
          deviceId={selectedDeviceId ?? ''}
          onEnd={() => setTesting(false)}
          onFailure={tell}
        />
      )}
      <ErrorLine text={failure} />
    </SettingRow>
  );
}

/** Microphones have names only once the user has let the window use one. */
function useMicrophones() {
  const [microphones, setMicrophones] = useState<readonly MediaDeviceInfo[]>([]);
  // Keeps its identity between renders, so the effect below subscribes once.
  const list = useCallback(async () => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    // The browser repeats the system's choice under a name of its own.
    const isOne = ({ kind, deviceId }: MediaDeviceInfo) =>
      kind === 'audioinput' && deviceId !== 'default' && deviceId !== 'communications';
    setMicrophones(devices.filter(isOne));
  }, []);
  useEffect(() => {
    const follow = () => void list();
    // The event tells only of later changes, so the first list has to be fetched here.
    follow();
    navigator.mediaDevices.addEventListener('devicechange', follow);
    return () => navigator.mediaDevices.removeEventListener('devicechange', follow);
  }, [list]);
  return { microphones, areNamed: microphones.some(({ label }) => label !== ''), list };
}

interface MicrophoneTestProps {
  deviceId: string;
  onEnd: () => void;
  onFailure: (error: unknown) => void;
}

/** Shows how loud the microphone is, for a few seconds or as long as it is drawn. */
function MicrophoneTest({ deviceId, onEnd, onFailure }: MicrophoneTestProps) {
  const { formatMessage } = useIntl();
  const bar = useRef<HTMLProgressElement>(null);
  // The parent hands over new functions on each render. Reading them through a ref lets the test
  // call the current ones without making them dependencies, which would restart the microphone and
  // the timer.
  const latest = useRef({ onEnd, onFailure });
  useEffect(() => {
    latest.current = { onEnd, onFailure };
  });
  useWhileSeen(bar, onEnd);
  useEffect(() => {
    const ended = new AbortController();
    // At the foot of the page it would come below the edge, and end unseen.
    bar.current!.scrollIntoView({ block: 'nearest' });
    void showLevel(deviceId, bar.current!, ended.signal).catch((error: unknown) => {
      // Once the test has ended, a late error concerns nobody, and reporting it could disturb the
      // next test.
      if (ended.signal.aborted) return;
      console.error('Mic test failed:', error);
      latest.current.onFailure(error);
      latest.current.onEnd();
    });
    // Counts from the start of the effect, so the time taken to open the microphone is part of the
    // five seconds.
    const timer = setTimeout(() => latest.current.onEnd(), TEST_MS);
    // Runs when the test is removed or the device changes. The abort is what stops the drawing,
    // closes the audio context and releases the microphone.
    return () => {
      clearTimeout(timer);
      ended.abort();
    };
  }, [deviceId]);
  return (
    <div className="grid gap-1.5 text-xs text-text-secondary">
      {formatMessage(texts.speakToTest, { seconds: TEST_MS / 1_000 })}
      <ProgressBar ref={bar} aria-label={formatMessage(texts.microphone)} max={1} value={0} />
    </div>
  );
}

async function showLevel(
  deviceId: string,
  bar: HTMLProgressElement,
  ended: AbortSignal,
): Promise<void> {
  const stream = await openMicrophone(deviceId);
  // The test may end while the microphone is still being opened. The abort event has then already
  // passed and a listener added now would not hear it, so the stream is released here.
  if (ended.aborted) return releaseMicrophone(stream);
  const context = new AudioContext();
  ended.addEventListener('abort', () => {
    void context.close();
    releaseMicrophone(stream);
  });
  const analyser = new AnalyserNode(context, { fftSize: SAMPLES });
  context.createMediaStreamSource(stream).connect(analyser);
  // frequencyBinCount is half of fftSize, so each reading looks at 128 samples.
  const samples = new Uint8Array(analyser.frequencyBinCount);
  const draw = () => {
    if (ended.aborted) return;
    analyser.getByteTimeDomainData(samples);
    // Silence is the byte 128, so each byte is brought to the range from -1 to just below 1 and
    // squared.
    const power = samples.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0);
    // Root mean square, raised five times so that speech moves the bar. Samples at 112 and 144 are
    // 0.125 from the middle and give 0.625; at 96 and 160 they give 1.25, which is cut to 1.
    bar.value = Math.min(1, 5 * Math.sqrt(power / samples.length));
    requestAnimationFrame(draw);
  };
  draw();
}
