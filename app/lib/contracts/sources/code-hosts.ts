/** The repositories of a Gitee or GitLab account. */
export interface DiscoveredRepositories {
  items: DiscoveredRepository[];
  /** Names the page that follows. */
  next?: string | number | null;
}

export interface DiscoveredRepository {
  id: string;
  name: string;
  url: string;
  private?: boolean;
}
