import { isObject } from '../../../shared/jsonObject.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { storeText } from '../../lib/localTexts.ts';

export type ReviewMark = '已审阅' | '拟返工';
/** The keys are the ids of the calls that started the jobs. */
export type ReviewMarks = Readonly<Record<string, ReviewMark>>;

/** What the user has noted on this computer about the results of one chat's sub-agents. */
export interface TeamReview {
  readonly state: Store<{ readonly marks: ReviewMarks; readonly warning: string }>;
  mark(request: string, value: ReviewMark): void;
}

/** The team tab and the sub-agents' tabs share them. */
const reviews = new Map<string, TeamReview>();

function readMarks(key: string): ReviewMarks {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '{}');
    const entries = Object.entries(isObject(stored) ? stored : {});
    return Object.fromEntries(
      entries.flatMap(([request, mark]) =>
        mark === '已审阅' || mark === '拟返工' ? [[request, mark]] : [],
      ),
    );
  } catch {
    return {};
  }
}

/** Answers a warning when the marks could not be stored. */
function storeMarks(key: string, marks: ReviewMarks): string {
  try {
    storeText(key, JSON.stringify(marks));
    return '';
  } catch {
    return '无法保存到本机，审阅标记仅在本次会话有效。';
  }
}

function openReview(key: string, isStored: boolean): TeamReview {
  const state = createStore({ marks: isStored ? readMarks(key) : {}, warning: '' });
  // Another window may show the same chat.
  window.addEventListener('storage', (event) => {
    if (isStored && event.key === key) state.set({ marks: readMarks(key), warning: '' });
  });
  return {
    state,
    mark(request, value) {
      const marks = { ...state.get().marks, [request]: value };
      const warning = isStored ? storeMarks(key, marks) : '未登录，审阅标记仅在本次会话有效。';
      state.set({ marks, warning });
    },
  };
}

/** Without a scope nobody is signed in, and nothing is stored. */
export function teamReviewOf(scope: string, sessionId: string): TeamReview {
  const key = `orvane-team-review:${JSON.stringify([scope, sessionId])}`;
  const review = reviews.get(key) ?? openReview(key, scope !== '');
  reviews.set(key, review);
  return review;
}
