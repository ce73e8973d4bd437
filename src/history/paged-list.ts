import { StateHolder } from "../base/state-holder";
import { PAGE_SIZE } from "../sales/receipt-page";

type ReadPage<Item> = (place: { after?: Item; limit: number }) => Promise<{ items: Item[]; hasMore: boolean }>;

export interface PagedListState<Item> {
  items: Item[];
  hasMore: boolean;
  /** What was asked for last has arrived. */
  isSettled: boolean;
  /** Which question the entries answer. */
  place: string;
}

/** A list that is read page by page. Answers to an older question are dropped. */
export class PagedList<Item> extends StateHolder<PagedListState<Item>> {
  private readPage: ReadPage<Item> = async () => ({ items: [], hasMore: false });
  private loadCount = 0;
  private isLoadingMore = false;

  /** `failureText` begins the log's line about a page that can't be read. */
  constructor(private readonly failureText: string) {
    super({ items: [], hasMore: false, isSettled: false, place: "" });
  }

  /**
   * From the first page. Asked the same again, the list stays as long as it was: while the TSE signs one receipt after
   * the other, the rows must not jump away from under the finger.
   */
  load(readPage: ReadPage<Item>, place = ""): Promise<void> {
    this.readPage = readPage;
    this.loadCount++;
    this.isLoadingMore = false;
    const { items, place: heldPlace } = this.getState();
    return this.read([], place, place === heldPlace ? Math.max(PAGE_SIZE, items.length) : PAGE_SIZE);
  }

  readonly loadMore = async (): Promise<void> => {
    const { items, hasMore, place } = this.getState();
    if (this.isLoadingMore || !hasMore) return;
    this.isLoadingMore = true;
    await this.read(items, place);
  };

  /** The present entries stay until others arrive. */
  expectOther(): void {
    this.loadCount++;
    this.isLoadingMore = false;
    this.setState({ isSettled: false });
  }

  clear(): void {
    this.loadCount++;
    this.isLoadingMore = false;
    this.setState({ items: [], hasMore: false, isSettled: true });
  }

  private async read(held: Item[], place: string, limit = PAGE_SIZE): Promise<void> {
    const { loadCount } = this;
    try {
      const page = await this.readPage({ after: held.at(-1), limit });
      if (loadCount !== this.loadCount) return;
      this.isLoadingMore = false;
      this.setState({ items: [...held, ...page.items], hasMore: page.hasMore, isSettled: true, place });
    } catch (error) {
      console.error(this.failureText, error);
      if (loadCount === this.loadCount) this.isLoadingMore = false;
    }
  }
}
