import { Image } from 'lucide-react';
import { createContext, useContext, useEffect, useState } from 'react';
import { appConfig } from '../../agent/bridge.ts';
import { createStore, type Store, useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ForeignImage } from '../../shell/ui/ForeignImage.tsx';

/** The addresses of one text's pictures that wait for the user. */
type HeldPictures = Store<readonly string[]>;
const HeldPicturesContext = createContext<HeldPictures>(createStore<readonly string[]>([]));

/** The pictures that the user has had loaded. */
const allowed = createStore<ReadonlySet<string>>(new Set());

const isInCloud = (address: string) =>
  URL.parse(address)?.origin === (appConfig.get('serviceOrigin') ?? '');

/**
 * A picture from elsewhere. Its address alone can carry a conversation away, and a page or file can
 * talk a model into writing it: no other host hears of it before the user agrees.
 */
export function RemotePicture({ address, text }: { address: string; text: string }) {
  const held = useContext(HeldPicturesContext);
  const isAllowed = useStore(allowed, (addresses) => addresses.has(address));
  const isHeld = !isAllowed && !isInCloud(address);
  useEffect(() => {
    if (!isHeld) return;
    held.set([...held.get(), address]);
    return () => held.set(held.get().toSpliced(held.get().indexOf(address), 1));
  }, [held, address, isHeld]);
  if (!isHeld) return <ForeignImage src={address} alt={text} />;
  return (
    <span className="ov-held-picture">
      <Image aria-hidden />
      {text || '图片'}
    </span>
  );
}

function LoadButton({ held }: { held: HeldPictures }) {
  const addresses = [...new Set(useStore(held))];
  if (addresses.length === 0) return null;
  const hosts = new Set(addresses.map((address) => URL.parse(address)?.host ?? address));
  return (
    <Button
      variant="outline"
      size="xs"
      title={addresses.join('\n')}
      className="mt-2 h-auto min-h-6 max-w-full py-1 text-left wrap-anywhere whitespace-normal"
      onClick={() => allowed.set(new Set([...allowed.get(), ...addresses]))}
    >
      <Image aria-hidden />从 {[...hosts].join('、')} 加载 {addresses.length} 张图片
    </Button>
  );
}

/** One text with the button that loads its pictures. */
export function PicturesOfText({ children }: { children: React.ReactNode }) {
  const [held] = useState(() => createStore<readonly string[]>([]));
  return (
    <HeldPicturesContext value={held}>
      {children}
      <LoadButton held={held} />
    </HeldPicturesContext>
  );
}
