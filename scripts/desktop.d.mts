export interface PrivateDesktop {
  environment: NodeJS.ProcessEnv;
  stop(): Promise<void>;
}

export function startDesktop(options?: { keyring?: string }): Promise<PrivateDesktop>;
