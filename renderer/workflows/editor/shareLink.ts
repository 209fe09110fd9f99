import { generateDeepLink } from '../../agent/recipes/recipe.ts';
import type { RecipeDraft } from '../../agent/records/recipes.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';

/** A link is usually there at once; while somebody types, telling of each would flicker. */
const WAITING_MS = 200;

type ShareLinkState =
  | { readonly kind: 'none' | 'making' | 'failed' }
  | { readonly kind: 'ready'; readonly link: string };

/** The link of a recipe that is being edited. */
export class ShareLink {
  readonly state = createStore<ShareLinkState>({ kind: 'none' });
  readonly #ask = latestOnly();
  #waiting: ReturnType<typeof setTimeout> | undefined;
  #latest: Promise<string | undefined> = Promise.resolve(undefined);

  /** Without a recipe there is no link. Answers for an earlier one are dropped. */
  follow(recipe: RecipeDraft | undefined): void {
    const isLatest = this.#ask();
    clearTimeout(this.#waiting);
    if (!recipe) {
      this.#latest = Promise.resolve(undefined);
      this.state.set({ kind: 'none' });
      return;
    }
    const show = (state: ShareLinkState) => {
      if (!isLatest()) return;
      clearTimeout(this.#waiting);
      this.state.set(state);
    };
    this.#waiting = setTimeout(() => show({ kind: 'making' }), WAITING_MS);
    this.#latest = generateDeepLink(recipe).then(
      (link) => {
        show({ kind: 'ready', link });
        return link;
      },
      (error: unknown) => {
        console.error('Failed to generate the link of a recipe:', error);
        show({ kind: 'failed' });
        return undefined;
      },
    );
  }

  /** True when the link of the recipe as it is now lies on the clipboard. */
  async copy(): Promise<boolean> {
    const link = await this.#latest;
    if (!link) return false;
    try {
      await navigator.clipboard.writeText(link);
      return true;
    } catch (error) {
      console.error('Failed to copy the link of a recipe:', error);
      return false;
    }
  }
}
