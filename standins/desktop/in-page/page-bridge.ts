import type { linkWorlds as LinkWorlds } from './world-link.ts';

export interface PageBridgeOptions {
  linkName: string;
  /** Scheme with its colon and slashes, and the address that serves it. */
  schemes: readonly { prefix: string; address: string }[];
}

/**
 * The half of the layer that runs among the page's own scripts, before the first of them. It runs
 * from its source text: it must not use anything from outside its own body.
 */
export function pageBridge(linkWorlds: typeof LinkWorlds, options: PageBridgeOptions): void {
  if (window !== window.top) return;

  function freeze(value: unknown): unknown {
    if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value;
    Object.values(value).forEach(freeze);
    return Object.freeze(value);
  }

  function expose(name: string, value: unknown) {
    if (Object.hasOwn(window, name)) {
      throw new Error('Cannot bind an API on top of an existing property on the window object');
    }
    Object.defineProperty(window, name, { value: freeze(value), enumerable: true });
  }

  /** The media player seeks only in HTTP addresses, so media of other schemes are served by one. */
  function serveSchemes() {
    const served = (url: string) => {
      const scheme = options.schemes.find(({ prefix }) => url.toLowerCase().startsWith(prefix));
      return scheme ? scheme.address + url.slice(scheme.prefix.length) : url;
    };
    const written = (url: string) => {
      const scheme = options.schemes.find(({ address }) => url.startsWith(address));
      return scheme ? scheme.prefix + url.slice(scheme.address.length) : url;
    };
    const elements = [HTMLMediaElement, HTMLSourceElement, HTMLImageElement];
    for (const { prototype } of elements) {
      const source = Object.getOwnPropertyDescriptor(prototype, 'src');
      Object.defineProperty(prototype, 'src', {
        ...source,
        get(this: Element) {
          return written(source?.get?.call(this));
        },
        set(this: Element, url: unknown) {
          source?.set?.call(this, served(String(url)));
        },
      });
    }
    const getAttribute: Function = Reflect.get(Element.prototype, 'getAttribute');
    const setAttribute: Function = Reflect.get(Element.prototype, 'setAttribute');
    const hasSource = (element: Element) => elements.some((type) => element instanceof type);
    Element.prototype.setAttribute = function (name, value) {
      const isSource = name.toLowerCase() === 'src' && hasSource(this);
      setAttribute.call(this, name, isSource ? served(String(value)) : value);
    };
    Element.prototype.getAttribute = function (name) {
      const value = getAttribute.call(this, name);
      return value !== null && name.toLowerCase() === 'src' ? written(value) : value;
    };
  }

  linkWorlds(`${options.linkName}-page`, `${options.linkName}-preload`, expose);
  if (options.schemes.length > 0) serveSchemes();
}
