const PIECE_LENGTH = 800;
const SHORTEST_REST = 200;

/** How soon a repeated word stops to count, and how much long pieces are held back (BM25). */
const SATURATION = 1.2;
const LENGTH_WEIGHT = 0.6;
/** A title says what all of its pieces are about. */
const TITLE_WEIGHT = 2;
/** Pieces far behind the best one only share some common word with the question. */
const LEAST_SHARE = 0.3;

interface Text {
  title: string;
  source: string;
  text: string;
}

/** Part of a text, with whatever else is known of that. */
export type Piece<Whole extends Text> = Whole & {
  /** Counted from 1 within its text. */
  position: number;
  score: number;
};

/** Lines, and the sentences of those that are too long for one piece. */
function unitsOf(text: string): string[] {
  return text.split(/(?<=\n)/).flatMap((line) => {
    if (line.length <= PIECE_LENGTH) return [line];
    return line.match(/.{1,400}?(?:[。！？；!?;]|$)|.{1,400}/gsu) ?? [];
  });
}

/** Pieces are whole lines or sentences. A heading stays with what it stands over. */
function cutIntoPieces(text: string): string[] {
  const pieces = [''];
  for (const unit of unitsOf(text)) {
    const { length } = pieces.at(-1) ?? '';
    const beginsSection = /^(#|[一二三四五六七八九十]、)/.test(unit) && length > PIECE_LENGTH / 2;
    if (length + unit.length > PIECE_LENGTH || beginsSection) pieces.push('');
    pieces[pieces.length - 1] += unit;
  }
  // A short rest would be found for the few words it has.
  const rest = pieces.at(-1) ?? '';
  if (pieces.length > 1 && rest.length < SHORTEST_REST) pieces.splice(-2, 2, pieces.at(-2) + rest);
  return pieces.map((piece) => piece.trim()).filter(Boolean);
}

const normalize = (text: string) => text.normalize('NFKC').toLowerCase();
const word = /[\p{Script=Latin}\d]+(?:[.-][\p{Script=Latin}\d]+)*|\p{Script=Han}+/gu;
const isHan = (text: string) => /^\p{Script=Han}/u.test(text);

/** Counts words, and in Chinese text each character and each two neighbours. */
function countTerms(text: string): Map<string, number> {
  const counts = new Map<string, number>();
  const add = (term: string) => counts.set(term, (counts.get(term) ?? 0) + 1);
  for (const [run] of normalize(text).matchAll(word)) {
    if (!isHan(run)) add(run);
    else
      for (let at = 0; at < run.length; at++) {
        add(run.charAt(at));
        if (at > 0) add(run.slice(at - 1, at + 1));
      }
  }
  return counts;
}

/** What a question is made of besides the thing it asks for. */
const questionWords =
  /请问|[您你]好|谢谢|怎么样|怎么办|多少钱|怎么|怎样|如何|什么|多少|多久|哪些|哪个|哪里|可以|能不能|是不是|有没有|需不需要|一下|我们|你们|他们|为什么|[的了吗呢吧啊呀我你他她它是在和与跟把被给要想会能就都也还很有这那几个]/gu;

/** Two neighbours each; a character that stands alone counts by itself. */
function termsOfQuery(query: string): string[] {
  const asked = normalize(query);
  const runs = [...asked.replace(questionWords, ' ').matchAll(word)].map(([run]) => run);
  const terms = (runs.length > 0 ? runs : [asked.trim()]).flatMap((run) => {
    if (!isHan(run) || run.length === 1) return [run];
    return Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2));
  });
  return [...new Set(terms)];
}

interface IndexedPiece {
  text: string;
  position: number;
  counts: Map<string, number>;
  length: number;
}

interface IndexedText {
  of: Text;
  titleCounts: Map<string, number>;
  pieces: IndexedPiece[];
}

const indexed = new WeakMap<Text, IndexedText>();

/** Worked out again only when the text has changed. */
function indexOf(given: Text): IndexedText {
  const known = indexed.get(given);
  const { title, source, text } = given;
  if (known?.of.text === text && known.of.title === title && known.of.source === source) {
    return known;
  }
  const pieces = cutIntoPieces(text).map((piece, index) => {
    return { text: piece, position: index + 1, counts: countTerms(piece), length: piece.length };
  });
  const index = {
    of: { title, source, text },
    titleCounts: countTerms(`${title} ${source}`),
    pieces,
  };
  indexed.set(given, index);
  return index;
}

export const pieceCountOf = (text: Text): number => indexOf(text).pieces.length;

/** The pieces that answer a question best, the best first. */
export function searchPieces<Whole extends Text>(
  texts: readonly Whole[],
  query: string,
  most: number,
): Piece<Whole>[] {
  const pieces = texts.flatMap((whole) => {
    const { titleCounts, pieces: own } = indexOf(whole);
    return own.map((piece) => ({ whole, titleCounts, ...piece }));
  });
  const terms = termsOfQuery(query);
  const average = pieces.reduce((sum, { length }) => sum + length, 0) / pieces.length;
  const rarities = terms.map((term) => {
    const holding = pieces.filter(({ counts, titleCounts }) => {
      return counts.has(term) || titleCounts.has(term);
    });
    return Math.log(1 + (pieces.length - holding.length + 0.5) / (holding.length + 0.5));
  });
  const found = pieces.map(({ whole, titleCounts, text, position, counts, length }) => {
    const damping = SATURATION * (1 - LENGTH_WEIGHT + LENGTH_WEIGHT * (length / average));
    const scores = terms.map((term, index) => {
      const inTitle = titleCounts.has(term) ? TITLE_WEIGHT : 0;
      const count = (counts.get(term) ?? 0) + inTitle;
      return ((rarities[index] ?? 0) * count * (SATURATION + 1)) / (count + damping);
    });
    // Many words of the question tell more than a rare one alone.
    const share = scores.filter(Boolean).length / terms.length;
    const score = scores.reduce((sum, one) => sum + one, 0) * Math.sqrt(share);
    return { ...whole, text, position, score };
  });
  found.sort((one, other) => other.score - one.score);
  const least = (found[0]?.score ?? 0) * LEAST_SHARE;
  return found.filter(({ score }) => score > 0 && score >= least).slice(0, most);
}
