import { createHash, createHmac, randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';

export const QUOTA_PER_POINT = 5_000;
/** The seeded accounts, whatever they are called by now. */
export const DEMO_ID = 1;
export const DEMO_EDITOR_ID = 2;
const ACCESS_TOKEN_S = 3_600;
const REFRESH_COOKIE_S = 30 * 86_400;
/** A lost answer must not sign anybody out: the replaced cookie works this much longer. */
const REPLACED_COOKIE_S = 60;

interface ModelOption {
  effort: string;
  context: number;
}

/** A balance in quota units, of which halves exist: 0.0001 point can be moved. */
export interface Purse {
  /** Only `credit`, `debit`, `transfer` and `charge` change it. */
  quota: number;
  /** Why points were credited or taken back, and how many quota units. */
  ledger: { [reason: string]: number };
}

export interface Account extends Purse {
  id: number;
  username: string;
  /** Never changes, whatever the account is called. */
  storageId: string;
  passwordSalt: string;
  passwordHash: string;
  wechat: string | null;
  modelOptions: { [model: string]: ModelOption };
  sections: Sections;
}

type Sections = { [name: string]: object };

/** What a new account starts with, and what one from an older file gets where it has nothing. */
const accountDefaults = () => ({
  quota: 2_000 * QUOTA_PER_POINT,
  modelOptions: {},
  ledger: {},
  sections: {},
});

interface Login {
  accountId: number;
  device: string;
  accessHash: string;
  accessUntil: number;
  cookieHash: string;
  cookieUntil: number;
  formerCookieHash: string | null;
  formerCookieUntil: number;
}

export interface ApiToken {
  id: number;
  accountId: number;
  name: string;
  /** 1 is enabled. */
  status: number;
}

export interface UsageEntry {
  id: number;
  accountId: number;
  created_at: number;
  token_name: string;
  model_name: string;
  quota: number;
  request_id: string;
}

interface Stored {
  keySecret: string;
  nextId: number;
  accounts: Account[];
  logins: Login[];
  tokens: ApiToken[];
  usage: UsageEntry[];
  sections: Sections;
}

export interface Credentials {
  accessToken: string;
  refreshCookie: string;
}

const hash = (text: string) => createHash('sha256').update(text).digest('hex');
const secret = () => randomBytes(32).toString('base64url');

/** Everything the service remembers. Times are in seconds of the injected clock. */
export class CloudState {
  readonly #file: string | null;
  readonly #seconds: () => number;
  readonly #stored: Stored;

  constructor(file: string | null, seconds: () => number) {
    this.#file = file;
    this.#seconds = seconds;
    this.#stored = {
      keySecret: secret(),
      nextId: 1,
      accounts: [],
      logins: [],
      tokens: [],
      usage: [],
      sections: {},
      ...readStored(file),
    };
    for (const account of this.#stored.accounts) fillMissing(account, accountDefaults());
    if (this.#stored.accounts.length > 0) return;
    this.createAccount('demo', 'orvane-demo');
    this.createAccount('demo-editor', 'orvane-demo');
  }

  /**
   * What one part of the service keeps for itself, for one account or for all. It starts as `fresh`,
   * which also gives an older file the fields it lacks. Change it in place, then `save`.
   */
  section<Section extends object>(name: string, fresh: Section, account?: Account): Section {
    const { sections } = account ?? this.#stored;
    return fillMissing((sections[name] ??= {}), fresh);
  }

  createAccount(
    username: string,
    password: string,
    more: Partial<Pick<Account, 'wechat' | 'quota'>> = {},
  ): Account {
    const account: Account = {
      id: this.#stored.nextId++,
      username,
      storageId: `u_${randomBytes(8).toString('hex')}`,
      ...sealPassword(password),
      wechat: null,
      ...accountDefaults(),
      ...more,
    };
    this.#stored.accounts.push(account);
    this.save();
    return account;
  }

  findAccount(username: string): Account | undefined {
    return this.#stored.accounts.find((account) => account.username === username);
  }

  accountOfId(id: number): Account | undefined {
    return this.#stored.accounts.find((account) => account.id === id);
  }

  accountOfWechat(identity: string): Account | undefined {
    return this.#stored.accounts.find((account) => account.wechat === identity);
  }

  passwordFits(account: Account, password: string): boolean {
    const given = scryptSync(password, account.passwordSalt, 32);
    return timingSafeEqual(given, Buffer.from(account.passwordHash, 'hex'));
  }

  login(account: Account, device: string): Credentials {
    const now = this.#seconds();
    const credentials = { accessToken: secret(), refreshCookie: secret() };
    this.#stored.logins = this.#stored.logins.filter((login) => login.cookieUntil > now);
    this.#stored.logins.push({
      accountId: account.id,
      device,
      accessHash: hash(credentials.accessToken),
      accessUntil: now + ACCESS_TOKEN_S,
      cookieHash: hash(credentials.refreshCookie),
      cookieUntil: now + REFRESH_COOKIE_S,
      formerCookieHash: null,
      formerCookieUntil: 0,
    });
    this.save();
    return credentials;
  }

  renew(cookie: string, device: string): Credentials | null {
    const now = this.#seconds();
    const given = hash(cookie);
    const login = this.#stored.logins.find(
      (known) =>
        known.device === device &&
        ((known.cookieHash === given && known.cookieUntil > now) ||
          (known.formerCookieHash === given && known.formerCookieUntil > now)),
    );
    if (!login) return null;
    const credentials = { accessToken: secret(), refreshCookie: secret() };
    login.formerCookieHash = login.cookieHash;
    login.formerCookieUntil = now + REPLACED_COOKIE_S;
    login.cookieHash = hash(credentials.refreshCookie);
    login.cookieUntil = now + REFRESH_COOKIE_S;
    login.accessHash = hash(credentials.accessToken);
    login.accessUntil = now + ACCESS_TOKEN_S;
    this.save();
    return credentials;
  }

  accountOfAccessToken(token: string): Account | undefined {
    const given = hash(token);
    const login = this.#stored.logins.find(
      (known) => known.accessHash === given && known.accessUntil > this.#seconds(),
    );
    return this.#stored.accounts.find((account) => account.id === login?.accountId);
  }

  /** Ends this one login; other devices and the dedicated key stay. */
  logout(token: string): void {
    const given = hash(token);
    this.#stored.logins = this.#stored.logins.filter((login) => login.accessHash !== given);
    this.save();
  }

  /** Ends the account's logins on every device. */
  changeLogin(account: Account, change: { username: string } | { password: string }): void {
    Object.assign(account, 'password' in change ? sealPassword(change.password) : change);
    this.#stored.logins = this.#stored.logins.filter((login) => login.accountId !== account.id);
    this.save();
  }

  /** Newest first. */
  tokensOf(account: Account, name: string): ApiToken[] {
    return this.#stored.tokens
      .filter((token) => token.accountId === account.id && token.name.includes(name))
      .toReversed();
  }

  createToken(account: Account, name: string): void {
    this.#stored.tokens.push({ id: this.#stored.nextId++, accountId: account.id, name, status: 1 });
    this.save();
  }

  /** Worked out from the token's id, so that no key is stored. */
  keyOfToken(token: ApiToken): string {
    const text = `${token.id}:${token.accountId}`;
    const proof = createHmac('sha256', this.#stored.keySecret).update(text).digest('base64url');
    return `sk-${token.id}-${proof}`;
  }

  tokenOfKey(key: string): { token: ApiToken; account: Account } | null {
    const id = Number(/^sk-(\d+)-/.exec(key)?.[1]);
    const token = this.#stored.tokens.find((known) => known.id === id && known.status === 1);
    const account = this.#stored.accounts.find((known) => known.id === token?.accountId);
    if (!token || !account || hash(this.keyOfToken(token)) !== hash(key)) return null;
    return { token, account };
  }

  /** Credits once for each `reason`, such as `order:<id>`; answers whether it did now. */
  credit(purse: Purse, points: number, reason: string): boolean {
    return this.#book([{ purse, quota: toQuota(points) }], reason);
  }

  /** Like `credit`, but takes points away, at most those that are there. */
  debit(purse: Purse, points: number, reason: string): boolean {
    return this.#book([{ purse, quota: -Math.min(purse.quota, toQuota(points)) }], reason);
  }

  /** Like `credit`, with points that another purse has: the sum of both stays the same. */
  transfer(from: Purse, to: Purse, points: number, reason: string): boolean {
    const quota = toQuota(points);
    const changes = [
      { purse: from, quota: -quota },
      { purse: to, quota },
    ];
    return quota <= from.quota && this.#book(changes, reason);
  }

  isBooked(purse: Purse, reason: string): boolean {
    return Object.hasOwn(purse.ledger, reason);
  }

  #book(changes: { purse: Purse; quota: number }[], reason: string): boolean {
    if (changes.some(({ purse }) => this.isBooked(purse, reason))) return false;
    for (const { purse, quota } of changes) {
      purse.ledger[reason] = quota;
      purse.quota += quota;
    }
    this.save();
    return true;
  }

  /** The call is the account's; `purse` pays for it. */
  charge(
    account: Account,
    entry: Omit<UsageEntry, 'id' | 'accountId' | 'created_at'>,
    purse: Purse = account,
  ): void {
    purse.quota = Math.max(0, purse.quota - entry.quota);
    this.#stored.usage.push({
      ...entry,
      id: this.#stored.nextId++,
      accountId: account.id,
      created_at: Math.floor(this.#seconds()),
    });
    this.#stored.usage.splice(0, this.#stored.usage.length - 5_000);
    this.save();
  }

  usageOf(account: Account): UsageEntry[] {
    return this.#stored.usage.filter((entry) => entry.accountId === account.id).toReversed();
  }

  save(): void {
    if (!this.#file) return;
    writeFileSync(`${this.#file}.new`, JSON.stringify(this.#stored), { mode: 0o600 });
    renameSync(`${this.#file}.new`, this.#file);
  }
}

/** Rounds to half a unit of quota. */
export const toQuota = (points: number) => Math.round(points * QUOTA_PER_POINT * 2) / 2;

function sealPassword(password: string) {
  const passwordSalt = secret();
  return { passwordSalt, passwordHash: scryptSync(password, passwordSalt, 32).toString('hex') };
}

function fillMissing<Fields extends object>(record: object, defaults: Fields): Fields {
  for (const [name, value] of Object.entries(defaults)) {
    if (!(name in record)) Object.assign(record, { [name]: structuredClone(value) });
  }
  return record as Fields;
}

function readStored(file: string | null): Partial<Stored> | null {
  if (!file) return null;
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Stored;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}
