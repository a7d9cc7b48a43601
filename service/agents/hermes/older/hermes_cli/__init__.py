"""A Hermes in which each process runs its own turns. Plugins import these modules by their names."""
